import { expect, test } from 'vitest'
import { admitsEmailFailure, claimsEmailed, mailGuardOwnsSentence, stripEmailClaims } from './claims-email'

test.each([
  ['已经发到你的邮箱', true, true, false],
  ['已经发到你的邮箱？', false, true, false],
  ['邮件发了，但是发送失败', false, true, true],
  ['邮件写好了，还没有发', false, true, true],
  ['邮件发了，稍后查收', false, true, false],
  ['I sent it to your Inbox', true, true, false],
  ['Emailed.', true, true, false],
  ['I couldnt send the e-mail', false, true, true],
  ['The email was sent but failed', false, true, true],
  ['附件发给小王了', true, true, false],
  ['附件发出去了', true, true, false],
  ['附件发给你了', false, false, false],
  ['附件发给小王，收到了', false, true, false],
  ['邮件发给小王，收到了', true, true, false],
  ['附件已经发给小王', false, true, false],
  ['附件发送到对话框了', false, false, false],
  ['邮件发了，对话框里也有', true, false, false],
  ['你的邮箱是什么', false, true, false],
  ['合同发给客户了', false, true, false],
])('%s: claim %s, about mail %s, admits a failure %s', (text, ...verdicts) => {
  expect([claimsEmailed(text), mailGuardOwnsSentence(text), admitsEmailFailure(text)]).toEqual(verdicts)
})

test.each([
  ['邮件已经发了。还有别的事吗？', '还有别的事吗？'],
  ['好的\n邮件已经发了\n再见', '好的\n再见'],
  ['邮件已经发了。', ''],
  [null, ''],
])('strips %j to %j', (reply, rest) => {
  expect(stripEmailClaims(reply)).toBe(rest)
})
