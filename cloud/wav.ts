/** 16-bit mono PCM as a file that a browser can play. */

export function wavOf(pcm: Buffer, rateHz: number): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF....WAVEfmt ', 0)
  header.writeUInt32LE(36 + pcm.length, 4)
  header.writeUInt32LE(16, 16) // the size of the format's description
  header.writeUInt16LE(1, 20) // plain PCM
  header.writeUInt16LE(1, 22) // channels
  header.writeUInt32LE(rateHz, 24)
  header.writeUInt32LE(rateHz * 2, 28) // bytes per second
  header.writeUInt16LE(2, 32) // bytes per sample
  header.writeUInt16LE(16, 34) // bits per sample
  header.write('data', 36)
  header.writeUInt32LE(pcm.length, 40)
  return Buffer.concat([header, pcm])
}
