import type {
  ASSISTANT_DESKTOP_BROWSER_PLANES,
  ASSISTANT_DESKTOP_BROWSER_PREFERENCES,
  ASSISTANT_DESKTOP_IN_APP_BROWSER_UNAVAILABLE_REASONS,
} from '../../../core-contracts/run-step-facts/desktopControl.ts';
import type { Bilingual } from '../../fact-forms/forms.ts';

/** Which browser was wanted for a desktop run, which it used, and why it was not the one in the application. */
export const ASSISTANT_DESKTOP_RUN_BROWSER_TEXT: {
  readonly preferences: Readonly<Record<(typeof ASSISTANT_DESKTOP_BROWSER_PREFERENCES)[number], Bilingual>>;
  readonly planes: Readonly<Record<(typeof ASSISTANT_DESKTOP_BROWSER_PLANES)[number], Bilingual>>;
  readonly inAppUnavailable: Readonly<
    Record<(typeof ASSISTANT_DESKTOP_IN_APP_BROWSER_UNAVAILABLE_REASONS)[number], Bilingual>
  >;
} = {
  preferences: {
    auto: { zh: '自动选择浏览器', en: 'Browser chosen automatically' },
    in_app: { zh: '优先使用应用内浏览器', en: 'In-app browser preferred' },
    system: { zh: '优先使用系统浏览器', en: 'System browser preferred' },
  },
  planes: {
    in_app: { zh: '使用应用内浏览器', en: 'Uses the in-app browser' },
    system: { zh: '使用系统浏览器', en: 'Uses the system browser' },
  },
  inAppUnavailable: {
    executor_unavailable: { zh: '应用内浏览器当前不可用', en: 'The in-app browser is not available now' },
    not_supported: { zh: '此电脑不支持应用内浏览器', en: 'This computer does not support the in-app browser' },
    switched_off: { zh: '应用内浏览器已关闭', en: 'The in-app browser is switched off' },
    site_not_supported: { zh: '此网站无法在应用内浏览器中打开', en: 'This site does not open in the in-app browser' },
  },
};
