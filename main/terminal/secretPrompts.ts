/**
 * How programs ask for what only the person may know. They speak the language of the computer, and most of them name more
 * than the word: whose password it is, which key, how many tries are left.
 */
import { stripTerminalControl } from './terminalText.ts';

/** These count with or without a mark. In a row that has ended without one they only tell of something. */
const ALONE =
  'password|passphrase|verification code|authentication code|one[- ]time (?:code|password)|密码|口令|验证码';

/** Parts of other words don't count: a “spin” asks for nothing. */
const WORDS = [
  // English; many programs say it so in every language.
  'pass[- ]?(?:word|phrase|code|key)',
  'one[- ]time (?:code|password|pin)',
  '(?:verification|authentication|authenticator|security|confirmation|2fa|mfa|login|backup|recovery|6[- ]digit) code',
  '[th]?otp',
  '(?:pin|puk)[- ]?\\d?',
  '(?:secret|private|api|access|management) key',
  'token',
  // German
  '(?:einmal)?(?:pass|kenn)wort',
  'kennsatz',
  'mantra',
  '(?:bestätigungs|sicherheits|einmal|verifizierungs|authentifizierungs|prüf)-?code',
  // French
  'mot de passe',
  'phrase (?:de passe|secrète)',
  'code (?:secret|à usage unique|de (?:vérification|sécurité|confirmation|validation))',
  // Spanish
  'contraseña',
  'clave',
  'frase (?:de (?:paso|contraseña)|contraseña|secreta)',
  'código de (?:verificación|seguridad|autenticación|un solo uso)',
  // Italian
  "parola d['’]ordine",
  "frase (?:d['’]accesso|segreta)",
  'codice (?:segreto|monouso|di (?:verifica|sicurezza|autenticazione))',
  // Portuguese
  'senha',
  'palavra[- ](?:passe|chave)',
  'frase (?:de acesso|senha)',
  'código de (?:verificação|segurança|autenticação|uso único)',
  // Dutch
  'wacht(?:woord(?:zin)?|zin)',
  '(?:pin|toegangs|(?:verificatie|beveiligings|bevestigings)-?)code',
  // Russian, with its endings
  'парол(?:ь|я|ем|ю)',
  'парольн(?:ая|ую|ой) фраз[аыу]',
  '(?:пин|pin)-?код',
  'код (?:подтверждения|проверки|доступа|безопасности)',
  'одноразов(?:ый|ого) код',
];
/** Written without spaces, or with endings of many kinds. */
const JOINED = [
  // Chinese
  '密[码碼语語]',
  '口令',
  '(?:验证|驗證|校验|动态|動態|安全)[码碼]',
  // Japanese
  'パスワード',
  'パスフレーズ',
  '暗証番号',
  '(?:認証|確認|セキュリティ)コード',
  // Korean
  '암호',
  '비밀 ?번호',
  '패스워드',
  '패스프레이즈',
  '(?:인증|확인|보안) ?(?:코드|번호)',
];
const SECRET = String.raw`(?:(?<![\p{L}\p{N}])(?:${WORDS.join('|')})(?![\p{L}\p{N}])|${JOINED.join('|')})`;

/** Whose or what for follows on the line, then the mark, and maybe a note that nothing will be seen: “for anna: [hidden]”. */
const ASKED = String.raw`(?:[^\n]{0,300}[:：]|[^\S\n]*[?？])[^\S\n]*(?:[[(][^\n\])]{1,40}[\])][^\S\n]*)?`;
/** A field drawn in a box, above its buttons. */
const BOX = String.raw`[\s:：]*_+[\s_│┃|]*(?:<[^<>\n]{1,20}>[\s│┃|]*)+[\s─━└┘+-]*`;
const PROMPT = new RegExp(String.raw`(?:(?:${ALONE})(?:\s*[:：?？]\s*|[^\S\n]*)|${SECRET}(?:${ASKED}|${BOX}))$`, 'iu');
/** Whether to go on is no secret. What follows on the line may ask for one, right behind the key that was pressed. */
const YES_OR_NO = /^.*[[(](?:y(?:es)?\/no?|j\/n|o\/n|s\/n|да\/нет)[\])]/i;
const ANSWER = /^(\s*)[ynY](?=\p{Lu})/u;
/** Most output holds none of these words, and is looked at no further. What colours it may stand right before them. */
const WORD = new RegExp([ALONE, ...WORDS, ...JOINED].join('|'), 'iu');

/** So much of the end is looked at. */
const PROMPT_CHARS = 512;
/** The same with what only colours it. */
export const PROMPT_RAW_CHARS = 4 * PROMPT_CHARS;

/** Whether a program asks there for what only the person may know. */
export function endsInSecretPrompt(end: string): boolean {
  if (!WORD.test(end)) return false;
  const shown = stripTerminalControl(end.slice(-PROMPT_RAW_CHARS)).slice(-PROMPT_CHARS);
  const line = shown.slice(shown.trimEnd().lastIndexOf('\n') + 1);
  return PROMPT.test(YES_OR_NO.test(line) ? line.replace(YES_OR_NO, '').replace(ANSWER, '$1') : shown);
}
