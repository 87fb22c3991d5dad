import { expect, test } from 'vitest'
import { claimsFileDelivered, promisesFileAtEnd, stripFileClaims, stripTrailingFilePromises } from './claims-file'

test.each([
  ['报表已经发你聊天框', true, true],
  ['导出成 csv 了', true, false],
  ['生成 notes.md 了', true, false],
  ['生成 notes.mdx 了', false, false],
  ['报表做好了', false, false],
  ['报表做好发你了', true, false],
  ['I generated the PDF.', true, false],
  ['I sent the invoice.', false, false],
  ['I sent the password.', true, false],
  ['PDF 发给客户了', false, false],
  ['已经发PDF这件事记下了', false, false],
  ['这份PDF已经导出', true, false],
  ['文件放进你的对话框了', true, true],
  ['文件放进抽屉了', false, false],
  ['图已经传到你的聊天框', true, true],
  ['地图已经传到你的聊天框', false, false],
  ['画好了，发你了', true, false],
  ['画好看，发你了', false, false],
  ['PDF 导出了，表格没做', false, false],
  ['PDF 导出了，稍后给你', false, false],
  ['I created a significant PDF', false, false],
  ['PDF 已经发你聊天框了？', false, false],
])('%s claims a file: from the cloud %s, from a computer %s', (reply, cloud, machine) => {
  expect([claimsFileDelivered(reply), claimsFileDelivered(reply, 'user-machine')]).toEqual([cloud, machine])
  expect(claimsFileDelivered(reply, 'User-Machine')).toBe(cloud)
})

test.each([
  ['好的。PDF 马上发你。\n\n', true, false],
  ['PDF 马上发你。再见。', false, false],
  ['稍后发到你对话框', true, false],
  ['报表稍后发到你对话框', true, true],
  ['答案马上发你', false, false],
  ['PDF 马上发你？', false, false],
  ['PDF 马上发你邮箱', false, false],
  ['PDF 马上发你，表格不能发', false, false],
  [undefined, false, false],
])('%j ends in a promise: from the cloud %s, from a computer %s', (reply, cloud, machine) => {
  expect([promisesFileAtEnd(reply), promisesFileAtEnd(reply, 'user-machine')]).toEqual([cloud, machine])
})

test('strips the claims of that speaker', () => {
  expect(stripFileClaims('PDF 导出了。请查收。')).toBe('请查收。')
  expect(stripFileClaims('PDF 导出了。请查收。', 'user-machine')).toBe('PDF 导出了。请查收。')
})

test('strips the promises at the end and keeps an earlier one', () => {
  const promise = 'PDF 马上发你。'
  expect(stripTrailingFilePromises(`${promise}总额是十元。\n${promise}\n\n${promise}\n`)).toBe(`${promise}总额是十元。`)
  expect(stripTrailingFilePromises(promise + promise)).toBe('')
  expect(stripTrailingFilePromises(promise, 'user-machine')).toBe(promise)
})
