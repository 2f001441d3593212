/** Why Core refuses a password or a new account. */ // assumed
const SIGN_IN_REFUSAL_CODES = ['auth_credentials_invalid', 'auth_account_disabled'] as const;
const SIGN_UP_REFUSAL_CODES = [
  'signup_closed',
  'signup_email_invalid',
  'signup_email_taken',
  'signup_password_weak',
  'signup_email_code_invalid',
  'signup_email_code_expired',
  'signup_invite_invalid',
] as const;
export type SignInRefusalCode = (typeof SIGN_IN_REFUSAL_CODES)[number] | (typeof SIGN_UP_REFUSAL_CODES)[number];

export const PASSWORD_MIN = 8;
