import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cloudPreviewGrantId, isCloudWorkspacePreviewUrl } from './cloudPreviewAddress.ts';
import { PREVIEW_ZONE, SERVICE_DOMAIN } from './origins.ts';

const name = 'a1'.repeat(16);

test('only a host of its own under the service is a cloud preview', () => {
  const good = [`https://${name}-p.${SERVICE_DOMAIN}/a?b#c`, `https://${name.toUpperCase()}.${PREVIEW_ZONE}:443/`];
  const bad = [
    `https://${name}.${SERVICE_DOMAIN}`,
    `https://${name}-p.${PREVIEW_ZONE}`,
    `https://${name}0.${PREVIEW_ZONE}`,
    `https://${name}.${PREVIEW_ZONE}.evil.test`,
    `https://${name}.${PREVIEW_ZONE}:8443`,
    `http://${name}.${PREVIEW_ZONE}`,
    `https://me@${name}.${PREVIEW_ZONE}`,
    'x',
    null,
  ];
  for (const address of good) assert.equal(isCloudWorkspacePreviewUrl(address), true, address);
  for (const address of bad) assert.equal(isCloudWorkspacePreviewUrl(address), false, String(address));
});

test('the ticket of a preview names its owner by a number that is no secret', () => {
  const nonce = '0a1b2c3d-0000-4000-8000-0123456789ab';
  const bootstrap = `https://${name}.${PREVIEW_ZONE}/__preview/bootstrap`;
  const ticket = (payload: unknown, signature = 'S'.repeat(43)) =>
    `#vbs1.${Buffer.from(typeof payload === 'string' ? payload : JSON.stringify(payload)).toString('base64url')}.${signature}`;
  const id = (address: string) => cloudPreviewGrantId(address);
  assert.equal(id(bootstrap + ticket({ nonce, who: '–' })), `cloud_${nonce}`);
  assert.equal(id(`${bootstrap}?${ticket({ nonce })}`), `cloud_${nonce}`, 'a bare "?" is no query');
  const refused = [
    ...[`${bootstrap}/`, `${bootstrap}?a`].map(address => address + ticket({ nonce })),
    bootstrap + ticket({ nonce }, 'S'.repeat(42)),
    bootstrap + ticket({ nonce: nonce.toUpperCase() }),
    bootstrap + ticket({ nonce: 1 }),
    bootstrap + ticket('{'),
    bootstrap + ticket({ nonce, long: 'a'.repeat(7000) }),
    bootstrap,
  ];
  for (const address of refused) assert.equal(id(address), null, address);
});
