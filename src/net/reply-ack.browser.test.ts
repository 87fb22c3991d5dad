import { afterEach, expect, test, vi } from 'vitest'
import { entriesIn } from '@/util/hist-entry'
import { openLine, useFakeLine } from '../../tests/support/fake-line'
import { ackRenderedReplies, resetPendingReplyAcks } from './reply-ack'

const PICTURE = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>'

useFakeLine()
afterEach(resetPendingReplyAcks)

test('replies are named once per send, until the cloud marks them delivered', async () => {
  const socket = await openLine()
  const batch = entriesIn([
    { r: 'cc', rid: 'text' },
    { r: 'cc', rid: 'text' },
    { r: 'cc', rid: 'file', kind: 'file', url: '/uploads/a.pdf' },
    { r: 'cc', rid: 'done', delivered: true },
    { r: 'me', rid: 'mine' },
    null,
  ])
  await Promise.all([ackRenderedReplies(batch), ackRenderedReplies(batch)])
  await ackRenderedReplies(batch.slice(0, 1))
  expect(socket.framesOf('reply_ack').map(({ ids }) => ids)).toEqual([['text', 'file'], ['text']])
})

test('a picture is acknowledged when it has loaded, without another history', async () => {
  const socket = await openLine()
  vi.useRealTimers()
  await ackRenderedReplies([{ r: 'cc', rid: 'picture', kind: 'image', url: '/uploads/a.png' }])
  expect(socket.framesOf('reply_ack')).toEqual([])

  const image = document.body.appendChild(new Image())
  image.dataset.srcUrl = '/uploads/a.png'
  image.src = PICTURE
  await expect.poll(() => socket.framesOf('reply_ack')).toEqual([{ type: 'reply_ack', ids: ['picture'] }])
})
