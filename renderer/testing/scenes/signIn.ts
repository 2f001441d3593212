import type { Scene, Step } from '../scenes.ts';

const nobody = { 'auth:getUser': () => ({ user: null, token: '', productContext: null, productContextFacts: null }) };
const scene = (steps: Step[] = [], answers: object = {}): Scene => ({
  isSignedIn: false,
  answers: () => ({ ...nobody, ...answers }) as never,
  steps,
});
const refusal = (code: string) => () => ({ success: false, code });
const password: Step[] = [
  { click: '[autocomplete="username"]' },
  { type: 'lena@example.com' },
  { click: '[autocomplete="current-password"]' },
  { type: 'secret' },
  { press: 'Enter' },
];
const toRegistration: Step = { click: '.SignInPage-other > .Button' };
const details: Step[] = [
  toRegistration,
  { click: '[autocomplete="email"]' },
  { type: 'lena@example.com' },
  { click: '[autocomplete="new-password"]' },
  { type: 'long enough' },
  { press: 'Enter' },
];
const codeSent = { 'auth:requestSignupEmailCode': () => ({ success: true, resendAfterSeconds: 60 }) };
const invited = { signupOpen: true, inviteRequired: true, emailCodeRequired: true };

export const signInScenes: Readonly<Record<string, Scene>> = {
  'sign-in': scene(),
  'sign-in-web-only': scene([], { 'auth:loginOptions': () => ({ thirdPartySignIn: 'web_only' }) }),
  'sign-in-wrong': scene(password, { 'auth:login': refusal('auth_credentials_invalid') }),
  'sign-in-offline': scene(password, { 'auth:login': refusal('signin_network') }),
  'sign-in-busy': scene(password, { 'auth:login': () => new Promise(() => {}) }),
  'sign-in-browser': scene([{ click: '.Providers .Button' }], { 'auth:startOAuth': () => ({ success: true }) }),
  'sign-in-browser-failed': scene(
    [
      { click: '.Providers .Button' },
      { emit: ['auth:updated', { user: null, error: 'access_denied', provider: 'google' }] },
    ],
    { 'auth:startOAuth': () => ({ success: true }) },
  ),
  'sign-in-ended': scene([
    {
      emit: [
        'auth:updated',
        { user: null, sessionInvalid: { code: '', reason: 'signed_out_elsewhere', byDeviceModel: 'MacBook Pro' } },
      ],
    },
  ]),
  'sign-in-support': scene([{ emit: ['app:openSupport'] }]),
  register: scene([toRegistration]),
  'register-missing': scene([toRegistration, { press: 'Enter' }], {
    'auth:betaPolicy': () => ({ policy: invited }),
  }),
  'register-closed': scene([toRegistration], {
    'auth:betaPolicy': () => ({ policy: { ...invited, signupOpen: false } }),
  }),
  'register-code': scene(details, codeSent),
  'register-code-wrong': scene([...details, { type: '123456' }], {
    ...codeSent,
    'auth:register': refusal('signup_email_code_invalid'),
  }),
};
