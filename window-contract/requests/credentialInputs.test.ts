import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  emailCodeInput,
  inviteCodeInput,
  loginName,
  loginPassword,
  optionalPackageId,
  registerCredentialsInput,
  signupEmailInput,
} from './credentialInputs.ts';

test('codes are taken as people type them', () => {
  const emailCodes: [unknown, string | null][] = [
    ['123 456', '123456'],
    [' 123-456\n', '123456'],
    ['12345', null],
    ['1234567', null],
    ['12345６', null],
    [`${' '.repeat(27)}123456`, null],
    [123456, null],
  ];
  for (const [typed, code] of emailCodes) assert.equal(emailCodeInput(typed), code, JSON.stringify(typed));

  const inviteCodes: [unknown, string | null][] = [
    [' ABCD-1234 ', 'ABCD-1234'],
    ['ABCD123', null],
    ['ABCD_1234', null],
    ['-ABCD1234', null],
    ['A'.repeat(48), 'A'.repeat(48)],
    ['A'.repeat(49), null],
  ];
  for (const [typed, code] of inviteCodes) assert.equal(inviteCodeInput(typed), code, JSON.stringify(typed));
});

test('names and passwords are bounded text', () => {
  assert.ok(loginName('a') && loginPassword('p'.repeat(1024)));
  for (const password of ['p'.repeat(1025), 'p\0', '', 7]) assert.equal(loginPassword(password), undefined);
  for (const name of ['', 'a'.repeat(321), { length: 1 }]) assert.equal(loginName(name), undefined);
  assert.equal(signupEmailInput(' a@b.test '), 'a@b.test');
  assert.equal(signupEmailInput('   '), null);
});

test('a registration keeps its known, filled fields and nothing else gets in', () => {
  const base = { email: ' a@b.test ', password: ' p ' };
  const clean = { email: 'a@b.test', password: ' p ' };
  class Registration {
    email = 'a@b.test';
    password = 'p';
  }
  const cases: [unknown, unknown][] = [
    [base, clean],
    [Object.assign(Object.create(null), base), clean],
    [{ ...base, name: '  ', emailCode: '', inviteCode: null }, clean],
    [
      { ...base, name: ' Ann ', emailCode: '123 456', inviteCode: ' ABCD-1234' },
      { ...clean, name: 'Ann', emailCode: '123456', inviteCode: 'ABCD-1234' },
    ],
    [{ ...base, role: 'admin' }, null],
    [{ ...base, emailCode: '12' }, null],
    [{ ...base, inviteCode: 'short' }, null],
    [{ ...base, name: 7 }, null],
    [{ ...base, email: '  ' }, null],
    [{ email: 'a@b.test' }, null],
    [new Registration(), null],
    ['a@b.test', null],
    [[base], null],
  ];
  for (const [sent, read] of cases) assert.deepEqual(registerCredentialsInput(sent), read, JSON.stringify(sent));
});

test('a package may be left open', () => {
  for (const id of [undefined, null, '']) assert.equal(optionalPackageId(id), null);
  assert.equal(optionalPackageId('pack-1.b_C'), 'pack-1.b_C');
  for (const id of ['a/b', 'a'.repeat(65), 7, {}]) assert.equal(optionalPackageId(id), undefined, JSON.stringify(id));
});
