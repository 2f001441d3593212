/** `ADMIN_GRANT_PREFIX`, `ADMIN_GRANT` and `INTELLIGENT_UI_CONTRACTS` are assumed. */

export const PRODUCT = 'veskbrell';
export const DESKTOP_CLIENT_ID = 'veskbrell-desktop';

export const DESKTOP_PRODUCT_FORMS = [
  'veskbrell_desktop_macos',
  'veskbrell_desktop_windows',
  'veskbrell_desktop_shell',
] as const;
const WEB_PRODUCT_FORMS = ['veskbrell_web', 'veskbrell_web_workbench'] as const;
/** Where a person writes to the assistant with all that a large screen offers. */
export const ASSISTANT_PRODUCT_FORMS = [...WEB_PRODUCT_FORMS, ...DESKTOP_PRODUCT_FORMS] as const;
export const PRODUCT_FORMS = [
  ...ASSISTANT_PRODUCT_FORMS,
  'veskbrell_ios',
  'veskbrell_android',
  'veskbrell_mobile_remote',
  'veskbrell_browser_extension',
] as const;

/** Core's id of a browser sign-in that it waits for. */
export const DEVICE_CODE_REQUEST_ID = /^dlr_[a-f0-9]{32}$/;
/** The one-time code that the browser comes back with. */
export const DEVICE_CODE = /^[A-Za-z0-9_-]{43,128}$/;
export const LOGIN_STATE = /^[A-Za-z0-9_-]{16,128}$/;

/** What kind of computer a device is, as the account's other devices are told. */
export const DEVICE_MODEL = /^[\p{L}\p{Nd} .+()/-]{1,40}$/u;

/** Why Core refuses a step of a browser sign-in. */
export const DEVICE_CODE_FAILURE_CODES = [
  'auth_code_expired',
  'auth_code_used',
  'auth_code_mismatch',
  'auth_device_code_required',
  'auth_device_login_invalid',
  'auth_device_login_conflict',
  'auth_device_login_realm_required',
] as const;

/** Core's answer to a token that was signed out. */
export const TOKEN_REVOKED_CODE = 'auth_token_revoked';

/** The address on this computer to which the web side hands the code of a browser sign-in. */
export const SIGN_IN_LISTENER = { host: '127.0.0.1', port: 38_787 } as const;
export const SIGN_IN_DEEP_LINK = 'veskbrell://auth/callback';

/** Comes back from the browser sign-in of an administrator, to be exchanged once for an admin token. */
export const ADMIN_GRANT_PREFIX = 'vag_';
export const ADMIN_GRANT = /^vag_[A-Za-z0-9_-]{43}$/;

/** The contracts for components in a reply that Core may announce. */
export const INTELLIGENT_UI_CONTRACTS = ['intelligent-ui.v1', 'intelligent-ui.v2'] as const;
