import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signByOption } from './optionSigns.ts';

test('on a Mac the signs that Option writes are typed, and everything else with it is a command', () => {
  const keyboards: Record<string, [keys: string, areTyped: boolean]> = {
    German: ['[]|{}\\@', true],
    French: ['[]|{}\\#@`', true],
    Spanish: ['|@#[]{}\\', true],
    Swiss: ['@#|[]{}\\', true],
    American: ['å∫ç∂ƒ©˙∆˚¬µøπœ®ß†√∑≈¥Ω¡™£¢∞§¶•ªº–≠“‘«…æ≤≥÷', false],
    'letters and digits': ['bfdB1', false],
  };
  for (const [keyboard, [keys, areTyped]] of Object.entries(keyboards)) {
    for (const key of keys) {
      const event = { key, altKey: true, ctrlKey: false, metaKey: false };
      assert.equal(signByOption(event), areTyped ? key : null, `${keyboard}: ${key}`);
      assert.equal(signByOption({ ...event, altKey: false }), null);
      assert.equal(signByOption({ ...event, ctrlKey: true }), null);
    }
  }
  for (const key of ['Dead', 'ArrowLeft', 'Enter', 'Backspace', ' ']) {
    assert.equal(signByOption({ key, altKey: true, ctrlKey: false, metaKey: false }), null, key);
  }
});
