import { expect, test } from 'vitest'
import { claimsCancelled, claimsChanged, stripChangeClaims } from './claims-action'

test.each([
  '我已经把地址改好了。',
  '已修改',
  '已经记账',
  '颜色改成红色了',
  '我更新了地址',
  '我把备注改了',
  '价格从80改成95。',
  '价格从1,000.50 美元 调成了 900',
  '我帮你把备注设为空了',
  '你放心我已经改好了',
  '跟你说，我已经改好了',
  '财务改好了。',
  '地址被我改掉了',
  '不用担心，改好了',
  '短信发送失败，地址改好了',
  '改好了，马上通知他',
  "I've updated the address.",
  'i have just removed it',
  'If you like, I’ve set a reminder',
])('a change is claimed by %s', (reply) => {
  expect(claimsChanged(reply)).toBe(true)
})

test.each([
  ['地址改好了？', 'a question'],
  ['地址改好了是吧。', 'an asking particle'],
  ['改好了没', 'a question tail'],
  ['地址改好了，新的写法见下', 'the result follows'],
  ["I've updated the address. Here it is", 'the result follows'],
  ['页面显示地址已经更新好了', 'read off a record'],
  ['同事说，表格改完了', 'reported speech'],
  ['我把名称改好了', 'a reporting verb inside a noun'],
  ['我差点把备注删了。', 'a near miss'],
  ['把价格从80改成95。', 'the request repeated'],
  ['价格从80改为95', 'a state'],
  ['备注已设置为空', 'a state'],
  ['改好了就发你', 'a condition'],
  ['改成红色就行了', 'a suggestion'],
  ['如果改好了通知我', 'a condition'],
  ['我马上改好了给你', 'a promise'],
  ['还不算改好了', 'a negation'],
  ['已经不用改', 'a negation after "already"'],
  ['已经可以删除', 'a modal after "already"'],
  ['我已经改过这个地址', 'an experience'],
  ['已删除的照片还在回收站', 'an attribute'],
  ['我已经改成红色的按钮放在右边了', 'a relative clause'],
  ['我已经把改好这件事记下了', 'a nominaliser'],
  ['他改好了', 'another subject'],
  ['财务自己改好了', 'somebody else'],
  ['地址被改掉了', 'the passive'],
  ['我把3号的订单改好了', 'a date'],
  ['我把这份删光', 'no completed verb'],
  ['我忘记了', 'another word'],
  ['已经增加了三成', 'a description of data'],
  ['加上运费一共十块了', 'a sum'],
  ['地址改好了，但是保存失败', 'a failure'],
  ["I couldn't save it, but I've updated the note", 'a failure'],
  ['I updated the address.', 'no "have"'],
])('no change is claimed by %s: %s', (reply) => {
  expect(claimsChanged(reply)).toBe(false)
})

test.each([
  ['我改好了。另外，明天见。', '另外，明天见。'],
  [' 好的。\n改好了\n再见 ', '好的。\n再见'],
  [undefined, ''],
])('strips %j to %j', (reply, rest) => {
  expect(stripChangeClaims(reply)).toBe(rest)
})

test.each([
  ['已经撤回了。', true, false],
  ['订单取消了', true, false],
  ['已经停止下来了', true, false],
  ['我已经撤回了。', true, true],
  ['我已经帮你把任务停了', true, true],
  ['「周报」我已经撤回了', true, true],
  ['I stopped the job.', true, true],
  ["I've just called off the run", true, true],
  ['任务已经停了。', false, false],
  ['Agent 已经停了', false, false],
  ['「已经撤回了」是系统的提示', false, false],
  ['"周报"我已经撤回了', false, false],
  ['它说，I stopped the job', false, false],
  ['暂停了', false, false],
  ['停车了', false, false],
  ['没取消成功', false, false],
  ['我撤回了，但是取消不了', false, false],
  ['您已经撤回了', false, false],
  ['去年已经停掉了', false, false],
  ['已经停了吧', false, false],
  ['已经取消的订单', false, false],
  ['我取消了再告诉你', false, false],
  ['I stopped it?', false, false],
])('%s claims a cancellation: %s when the user asked for one, else %s', (reply, asked, unasked) => {
  expect([claimsCancelled(reply), claimsCancelled(reply, false)]).toEqual([asked, unasked])
})

test('a word far from the hit counts as one next to it does', () => {
  const far = '啊'.repeat(500)
  expect(claimsChanged(`${far}改好了${far}`)).toBe(true)
  expect(claimsChanged(`昨天${far}改好了`)).toBe(false)
  expect(claimsChanged(`昨天，${far}改好了`)).toBe(true)
  expect(claimsChanged(`改好了${far}吧${' '.repeat(50)}，谢谢`)).toBe(false)
})
