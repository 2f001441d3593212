import assert from 'node:assert/strict';
import { test } from 'node:test';
import { endsInSecretPrompt } from './secretPrompts.ts';

/** As the programs write them. */
const PROMPTS: Readonly<Record<string, readonly string[]>> = {
  git: ["Password for 'https://anna@git.example': ", 'Enter a personal access token: '],
  ssh: [
    "anna@site.example's password: ",
    "Enter passphrase for key '/a b/id_ed25519': ",
    'Enter passphrase (empty for no passphrase): ',
    'Enter same passphrase again: ',
    '(anna@site.example) Verification code: ',
    'Enter PIN for authenticator: ',
    'Enter PIN for ED25519-SK key /home/anna/.ssh/id_ed25519_sk: ',
  ],
  sudo: [
    'Password:',
    '\x1b[1m[sudo] password for anna:\x1b[0m ',
    '[sudo] Passwort für anna: ',
    '[sudo] Mot de passe de anna : ',
    '[sudo] contraseña para anna: ',
    '[sudo] password di anna: ',
    '[sudo] senha para anna: ',
    '[sudo] palavra-passe para anna: ',
    '[sudo] wachtwoord voor anna: ',
    '[sudo] anna 的密码： ',
    '[sudo] anna 的密碼： ',
    '[sudo] anna のパスワード: ',
    '[sudo] anna의 암호: ',
    '[sudo] пароль для anna: ',
  ],
  'keys and certificates': [
    'Enter pass phrase for server.key:',
    'Enter PEM pass phrase:',
    'Verifying - Enter PEM pass phrase:',
    'Enter Export Password:',
    'enter AES-256-CBC encryption password:',
    'Enter keystore password:  ',
    'Enter key password for <site>\n\t(RETURN if same as keystore password):  ',
    'Enter passphrase for /dev/sda2: ',
    'Passphrase: ',
    '┌───────────┐│ Please unlock the card │\x1b[5;9HPIN: ____________ │\x1b[8;4H<OK>   <Cancel> │└───┘\x1b[5;14H',
  ],
  cards: [
    'PIN: ',
    'Admin PIN: ',
    'PIN1: ',
    'PIN 2: ',
    'Enter PUK: ',
    'Please enter User PIN: ',
    "Enter PIN for 'PIV Card Holder pin (PIV_II)': ",
    'PIN [3 tries left]: ',
    'Enter management key: ',
  ],
  'codes for one time': [
    'One-time code?',
    'Enter OTP: ',
    "One-time password (OATH) for `anna': ",
    'Enter MFA code for arn:aws:iam::123:mfa/anna: ',
    'Passcode or option (1-2): ',
    'Two-factor authentication code: ',
    'Enter your 6-digit code: ',
  ],
  'other programs': [
    'Enter password: ',
    'Password for user postgres: ',
    'BECOME password: ',
    'Retype new password: ',
    '? Master password: [input is hidden] ',
  ],
  'other languages': [
    'Bestätigungscode: ',
    'Kennwort eingeben: ',
    'PIN eingeben: ',
    'Entrez la phrase de passe pour la clef : ',
    'Code de vérification : ',
    'Código de verificación: ',
    'Frase de contraseña: ',
    'Codice di verifica: ',
    "Inserire la frase d'accesso: ",
    'Código de verificação: ',
    'Verificatiecode: ',
    'Voer uw pincode in: ',
    '请输入验证码：',
    '请输入 PIN 码：',
    '動態密碼：',
    'パスフレーズを入力してください: ',
    '暗証番号: ',
    '認証コード: ',
    '비밀번호를 입력하세요: ',
    '인증 코드: ',
    'Введите парольную фразу: ',
    'Код подтверждения: ',
    'ПИН-код: ',
  ],
};

const OTHERS = [
  'Password: \r\n$ ',
  'the password for it',
  'passwords',
  "Username for 'https://git.example': ",
  'Do you want to save the password? [y/N]: ',
  'Change the PIN (yes/no): ',
  'SyntaxError: Unexpected token\r\n',
  'These files hold tokens:\r\n',
  'Reading PIN 7: 1\r\n',
  'Spinning up: ',
  'Pinned at: ',
  'anna@desk:~/passwords$ ',
  'C:\\password>',
  'Enter file in which to save the key (/home/anna/.ssh/id_ed25519): ',
  'Commit message: ',
];

test('whoever asks for a secret is known by how programs ask, in the languages that people use', () => {
  for (const [program, prompts] of Object.entries(PROMPTS)) {
    for (const prompt of prompts) assert.ok(endsInSecretPrompt(`x\r\n${prompt}`), `${program}: ${prompt}`);
  }
  for (const other of OTHERS) assert.equal(endsInSecretPrompt(`x\r\n${other}`), false, other);
});
