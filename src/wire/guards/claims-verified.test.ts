import { expect, test } from 'vitest'
import { claimsVerified } from './claims-verified'

test.each([
  '验证过了。',
  '刚刚测试一遍完成了',
  '单元测试全部通过了。',
  '跑完了全部用例',
  '代码都测过了',
  '我已经在模拟器上跑过了。',
  '在测试机上跑了',
  '这招我试过了',
  '接口试过了',
  '这个方法亲测有效',
  '验了下能用',
  '我核实过了，还有别的问题吗？',
  '量了血压，测过了',
  '我和同事都测过了',
  '同事和我都测过了',
  '不过我测过了',
  '根据日志验证过了',
  '主要流程测过了',
  "I've verified the fix.",
  'All tests passed.',
  "it's been verified",
  'Tested on a real phone',
  'You and I ran the tests',
])('a test is claimed by %s', (reply) => {
  expect(claimsVerified(reply)).toBe(true)
})

test.each([
  ['验了下，能用', 'a comma in the form'],
  ['测过了？', 'a question'],
  ['单测都通过了吗', 'a question'],
  ['测过了没有。', 'a question'],
  ['验证码已经发给你了', 'a look-alike'],
  ['测试过程很顺利', 'a look-alike'],
  ['检测过了', 'a look-alike'],
  ['面试过了', 'a look-alike'],
  ['测试通过率 95%', 'a look-alike'],
  ['测试环境已经准备好了', 'a noun'],
  ['测过的版本', 'an attribute'],
  ['测过体温了', 'a measurement of a person'],
  ['身份验证通过短信完成', 'a channel'],
  ['还没测过', 'a negation'],
  ['建议先测过', 'a modal'],
  ['要是测过了就好了', 'a condition'],
  ['验过 以后再上线', 'a step to come'],
  ['我马上测完了告诉你', 'a promise'],
  ['同事说已经验证过了', 'hearsay'],
  ['好，  大家都测过了', 'other people'],
  ['这招我尝试过了', 'an attempt'],
  ["Once the tests pass, I'll ship it.", 'a condition'],
  ['Please make sure that all tests pass', 'a request'],
  ['They ran the tests', 'other people'],
  ['It wasn’t tested on a phone', 'a negation'],
  ["I haven't tested it yet", 'no form'],
  ['The contest passed', 'no whole word'],
  ['', 'nothing'],
])('no test is claimed by %s: %s', (reply) => {
  expect(claimsVerified(reply)).toBe(false)
})
