import assert from 'node:assert/strict';
import test from 'node:test';
import { classifyBrowserPage, SUSPECT_PAGE_TITLE } from './browserPageClass.ts';

const ARTICLE = 'Tickets are sold a week ahead, and the palace is closed on Mondays. '.repeat(60);
const PROTECTED =
  'Contact us. We answer within a day. Name Email Message Send. This site is protected by reCAPTCHA and the Google Privacy Policy and Terms of Service apply.';

type Row = [title: string, text: string, httpStatus?: number];
const PAGES: Readonly<Record<string, readonly Row[]>> = {
  ordinary: [
    ['Contact us – Tea shop', PROTECTED],
    ['Newsletter', '- textbox "Email" [ref=e1]\n- button "Subscribe" [ref=e2]\n- Iframe "reCAPTCHA"'],
    ['Forbidden City – Travel guide', 'Forbidden City. Open from Tuesday to Sunday.'],
    ['Forbidden – a film by Frank Capra', ARTICLE],
    ['How to clear a blocked drain | The house', ARTICLE],
    ['Security check at Frankfurt Airport', 'Be there two hours before.'],
    ['Log in with OAuth — Docs', ARTICLE],
    ['python - KeyError: key not found - Questions', ARTICLE],
    ['reCAPTCHA | For developers', ARTICLE],
    ['手机绑定', '手机号 获取验证码 下一步'],
  ],
  captcha: [
    ['https://www.google.com/search?q=tea', 'Our systems have detected unusual traffic. I’m not a robot', 429],
    ['Amazon.com', 'Enter the characters you see below. We just need to make sure you’re not a robot.'],
    ['Robot or human?', ''],
    ['滑动验证页面', '亲，请拖动下方滑块完成验证'],
  ],
  bot_challenge: [
    ['Just a moment...', ''],
    ['Attention Required! | Cloudflare', 'Sorry, you have been blocked', 403],
    ['百度安全验证', ''],
  ],
  sign_in_wall: [
    ['Sign in to GitHub · GitHub', 'Username or email address Password'],
    ['Log In | Bank', 'Name Password'],
    ['登录 - 知乎', '手机号 获取验证码 登录'],
    ['Intranet', 'Who are you?', 401],
  ],
  access_denied: [
    ['Access Denied', 'You don’t have permission to access this server.'],
    ['403 Forbidden', 'nginx'],
    ['Shop', 'Not in your country', 403],
  ],
  error_page: [
    ['404 - Page not found', 'Nothing here'],
    ['Shop', ARTICLE, 500],
  ],
};

test('a page that is in the way is told from one that only speaks of such things', () => {
  for (const [wanted, rows] of Object.entries(PAGES)) {
    for (const [title, text, httpStatus = 200] of rows) {
      assert.equal(classifyBrowserPage({ httpStatus, title, text }).class, wanted, title);
      // Otherwise nobody looks at its text.
      const isSeen = httpStatus >= 400 || SUSPECT_PAGE_TITLE.test(title);
      if (wanted !== 'ordinary' && title !== 'Amazon.com') assert.ok(isSeen, title);
    }
  }
});
