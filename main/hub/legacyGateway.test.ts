import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { retireLegacyGateway } from './legacyGateway.ts';

/** A computer with the old pairing file and these settings; `fails` names what cannot be deleted, and why. */
function leftBehind(keys: string[], fails: Record<string, unknown> = {}) {
  const log = recordingLog();
  const left = new Set(['/data/pairing-state.json', ...keys]);
  const remove = (name: string) => {
    if (name in fails) throw Object.assign(new Error('no'), { code: fails[name] });
    left.delete(name);
  };
  const has = (name: string) => left.has(name);
  const removed = retireLegacyGateway(
    {
      pairingFile: '/data/pairing-state.json',
      fs: { existsSync: has, unlinkSync: remove },
      store: { has, delete: remove, unsaved: () => ('unsaved' in fails ? ['gatewayToken'] : []) },
    },
    log,
  );
  return { removed, left: [...left], lines: log.lines };
}

test('what the gateway of earlier builds left is gone after a start, and only that', () => {
  assert.deepEqual(leftBehind(['gatewayToken', 'theme', 'gatewayUrl']), {
    removed: ['pairing-state.json', 'gatewayUrl', 'gatewayToken'],
    left: ['theme'],
    lines: ['info: Removed legacy gateway data: pairing-state.json, gatewayUrl, gatewayToken'],
  });
});

test('what cannot be deleted is named with its code, and the rest goes all the same', () => {
  const fails = { '/data/pairing-state.json': 'EACCES', gatewayUrl: 'eacces', gatewayToken: 'E'.repeat(33) };
  assert.deepEqual(leftBehind(['gatewayUrl', 'gatewayToken', 'autoConnect'], fails).lines, [
    'info: Removed legacy gateway data: autoConnect',
    'warn: Legacy gateway data could not be removed: pairing-state.json (EACCES)',
    'warn: Legacy gateway data could not be removed: gatewayUrl (error)',
    'warn: Legacy gateway data could not be removed: gatewayToken (error)',
  ]);
  assert.deepEqual(leftBehind(['gatewayToken'], { unsaved: true }).removed, ['pairing-state.json']);
});
