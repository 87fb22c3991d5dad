/** Answers a photo with a small copy of it, or with null when this engine cannot read it. */

/** Sharp in a bubble at three pixels to the point. */
const WIDTH_PX = 900

async function thumbnailOf(photo: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(photo)
  const scale = Math.min(1, WIDTH_PX / bitmap.width)
  const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale))
  const pen = canvas.getContext('2d')
  if (!pen) throw new Error('No canvas')
  pen.imageSmoothingQuality = 'high'
  pen.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  return canvas.convertToBlob({ type: /png|webp/.test(photo.type) ? 'image/png' : 'image/jpeg', quality: 0.85 })
}

addEventListener(
  'message',
  ({ data }) =>
    void thumbnailOf(data).then(
      (small) => postMessage(small),
      () => postMessage(null),
    ),
)
