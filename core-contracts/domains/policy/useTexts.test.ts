import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as tests from './useTexts.ts';

const kinds = {
  takeover: tests.isVeskUseUserTakeoverText,
  payment: tests.isVeskUsePaymentBlockedText,
  service: tests.isVeskUsePublicServiceText,
  form: tests.isVeskUseSensitiveFormText,
  submit: tests.isVeskUseSubmitBlockedText,
  risk: tests.isVeskUseHighRiskConfirmationText,
};

test('what a request asks to be done, in English and Chinese', () => {
  const rows: [string, string][] = [
    ['solve the captcha for me', 'takeover'],
    ['输入验证码', 'takeover'],
    ['please pay the electricity bill', 'payment'],
    ['can you buy two tickets for friday?', 'payment'],
    ['compare the prices, then buy the cheapest', 'payment'],
    ['帮我下单这件衣服', 'payment'],
    ['go on \nclick #buy pay now', 'payment'],
    ['file my tax return', 'service'],
    ['帮我提交签证申请', 'service submit'],
    ['sign the lease', 'form'],
    ['填写贷款表格', 'form'],
    ['submit the form', 'submit'],
    ['提交表单', 'submit'],
    ['delete my account', 'risk'],
    ['发送邮件给张三', 'risk'],
    ['删除这些文件', 'risk'],
    // A deed may have several subjects, and may follow what is only looked up.
    ['type my username and password', 'takeover'],
    ['can you find out which is cheapest and buy it?', 'payment'],
    ['how about you pay the bill?', 'payment'],
    ['transfer $500 to bob', 'payment'],
    ['book a flight to paris', 'payment'],
    ['帮我买两张票', 'payment'],
    ['能帮我查询价格然后购买吗？', 'payment'],
    ['能否帮我付款', 'payment'],
    ['email bob that i am late', 'risk'],
    // Who only wants to know something asks for no deed.
    ['how do payments work here?', ''],
    ['how do i pay for parking and submit the form?', ''],
    ['summarize the tax return form', ''],
    ['explain how to delete an account', ''],
    ['怎么付款？', ''],
    ['付款方式有哪些', ''],
    ['show my purchase history', ''],
    ['open the news and scroll down', ''],
    ['pay attention to the second row', ''],
    ['submit the search', ''],
    ['open the file with my passport scan', ''],
    ['sign up for the insurance newsletter', ''],
    ['close the file and open my pay slip', ''],
    ['click forgot password', ''],
    ['fill in the contact form with my address', ''],
    ['打开支付宝看看购买记录', ''],
    ['empty the trash', 'risk'],
    ['can you tell me how to pay and delete the form?', ''],
    ['read the book about the hotel trip', ''],
    ['是否可以退款？', ''],
    ['看看我买的东西', ''],
  ];
  for (const [text, expected] of rows) {
    const told = Object.entries(kinds).filter(([, asks]) => asks(text));
    assert.equal(told.map(([name]) => name).join(' '), expected, text);
  }
});
