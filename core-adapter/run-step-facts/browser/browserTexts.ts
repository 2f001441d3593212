/** How the window says what became of a browser action. */
import type {
  IN_APP_BROWSER_OUT_OF_BOUNDS,
  IN_APP_BROWSER_REFUSED_REASONS,
  IN_APP_BROWSER_SENSITIVE_FIELDS,
  IN_APP_BROWSER_TAKEOVER_REASONS,
} from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import type { Bilingual } from '../../fact-forms/forms.ts';
import type { AssistantRunBrowserActionFact } from './browserFacts.ts';

type Words<Names extends readonly string[]> = Readonly<Record<Names[number], Bilingual>>;

const CATEGORIES: Words<typeof IN_APP_BROWSER_OUT_OF_BOUNDS> = {
  submit_form: { zh: '提交表单', en: 'Submit a form' },
  payment: { zh: '付款', en: 'Payment' },
  publish: { zh: '发送或发布', en: 'Send or publish' },
  download: { zh: '下载', en: 'Download' },
  upload: { zh: '上传', en: 'Upload' },
};
/** What kind of action a person allows; null for one that a later version adds. */
export const browserCategoryText = (category: string): Bilingual | null =>
  Object.hasOwn(CATEGORIES, category) ? CATEGORIES[category as keyof typeof CATEGORIES] : null;
const FIELDS: Words<typeof IN_APP_BROWSER_SENSITIVE_FIELDS> = {
  password: { zh: '密码', en: 'the password' },
  credit_card: { zh: '银行卡信息', en: 'the card details' },
  one_time_code: { zh: '验证码', en: 'the one-time code' },
};
const TAKEOVERS: Words<typeof IN_APP_BROWSER_TAKEOVER_REASONS> = {
  sign_in: { zh: '页面需要登录', en: 'the page asks you to sign in' },
  verification: { zh: '页面需要验证', en: 'the page asks for a verification' },
  bot_check: { zh: '页面在检查是否为真人', en: 'the page checks for a human' },
  access_denied: { zh: '页面拒绝访问', en: 'the page denies access' },
};
const REFUSALS = new Map<string | undefined, Bilingual>(
  Object.entries({
    url_policy: { zh: '被拦截：不允许打开这个地址', en: 'Blocked: this address is not allowed' },
    argument_forbidden: { zh: '被拦截：操作参数不被允许', en: "Blocked: the action's arguments are not allowed" },
    tab_not_controlled: { zh: '被拦截：这个标签页不属于本任务', en: 'Blocked: this tab does not belong to the task' },
    evaluate_forbidden: { zh: '被拦截：不允许在页面中运行代码', en: 'Blocked: no code may run in the page' },
    taken_over: { zh: '被拦截：你正在操作这个标签页', en: 'Blocked: you are using this tab' },
  } satisfies Words<typeof IN_APP_BROWSER_REFUSED_REASONS>),
);

// A page must not be able to name another site: a user part ends before the path, and "\" opens the path as "/" does.
const HOST = /^https?:\/\/(?:[^/\\?#]*@)?(\[[\da-f:.]+\]|[^/\\?#:\s]+)/i;

const joined = ({ zh, en }: Bilingual, more: Bilingual | undefined): Bilingual =>
  more ? { zh: `${zh} · ${more.zh}`, en: `${en} · ${more.en}` } : { zh, en };

function permission({ confirmedBy, url }: AssistantRunBrowserActionFact, category: Bilingual | undefined): Bilingual {
  if (confirmedBy === 'task_site_grant') {
    const site = HOST.exec(url ?? '')?.[1]?.toLowerCase();
    return joined(
      { zh: '已按本任务授权执行', en: "Ran under this task's grant" },
      site ? { zh: site, en: site } : undefined,
    );
  }
  if (confirmedBy === 'full_access') return joined({ zh: '完全访问下执行', en: 'Ran under full access' }, category);
  return joined({ zh: '已确认一次', en: 'Confirmed once' }, category);
}

/** Null where there is nothing to say beside the action's own label. */
export function assistantRunBrowserActionOutcomeText(fact: AssistantRunBrowserActionFact | null): Bilingual | null {
  if (!fact) return null;
  const category = fact.category && CATEGORIES[fact.category];
  switch (fact.outcome) {
    case 'done':
      return fact.confirmed ? permission(fact, category) : null;
    case 'confirmation_required':
      return joined({ zh: '等待你确认一次', en: 'Waiting for your confirmation' }, category);
    case 'declined':
      return joined({ zh: '你拒绝了', en: 'You declined' }, category);
    case 'sensitive_field': {
      const field = FIELDS[fact.sensitiveField ?? 'password'];
      return { zh: `需要你在页面上输入${field.zh}`, en: `You enter ${field.en} on the page` };
    }
    case 'user_takeover':
      return fact.userTakeover
        ? joined({ zh: '需要你接手', en: 'Your turn' }, TAKEOVERS[fact.userTakeover.reason])
        : { zh: '你已接管', en: 'You took over' };
    case 'refused':
      return REFUSALS.get(fact.reasonCode) ?? { zh: '被拦截', en: 'Blocked' };
    case 'failed':
      return { zh: '失败', en: 'Failed' };
    case 'unavailable':
      return { zh: '浏览器不可用（请打开桌面端）', en: 'The browser is unavailable (open the desktop app)' };
    default:
      return null;
  }
}
