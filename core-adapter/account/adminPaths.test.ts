import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  adminBetaPathAllowed,
  adminModelsPathAllowed,
  adminModerationPathAllowed,
  adminSettingsPathAllowed,
  adminStatusPathAllowed,
  adminUsageIsCsv,
  adminUsagePathAllowed,
  adminUsersPathAllowed,
} from './adminPaths.ts';

const report = `crp_${'a1'.repeat(16)}`;
const pairs = (count: number) => `?${Array(count).fill('q=a').join('&')}`;

const tables: [string, (method: unknown, path: unknown) => boolean, string[], [string, unknown][]][] = [
  [
    'users',
    adminUsersPathAllowed,
    [
      'GET ',
      'GET ?q=a&limit=20',
      `GET ${pairs(7)}`,
      'GET /auth0%7Cu1',
      'GET /u1/controls',
      'POST /u1/devices/d1/revoke',
      'POST /u1/sessions/revoke',
      'POST /u1/test-account/reset',
    ],
    [
      ['GET', pairs(8)],
      ['GET', '?page=2'],
      ['GET', '?'],
      ['GET', `/${'a'.repeat(601)}`],
      ['GET', '/u1/'],
      ['GET', '/u1#x'],
      ['GET', '/u1\n'],
      ['GET', '/../billing'],
      ['POST', '/u1/controls'],
      ['POST', '/u1/devices/d1'],
      ['POST', '/%2E%2e/disable'],
      ['POST', '/.%2e/disable'],
      ['POST', '/u1/disable?q=a'],
      ['DELETE', '/u1'],
      ['GET', ['/u1']],
      ['GET', null],
    ],
  ],
  [
    'usage',
    adminUsagePathAllowed,
    ['GET /export.csv?from=2024-01-01', `GET /users/u1${pairs(8)}`, 'GET /platform'],
    [
      ['GET', '/users/'],
      ['GET', `/users${pairs(9)}`],
      ['GET', '/summary?page=1'],
      ['GET', '/exportXcsv'],
      ['POST', '/summary'],
    ],
  ],
  [
    'models',
    adminModelsPathAllowed,
    ['GET /models/catalog', 'POST /models/m%2Fx/visibility', 'POST /billing/policy'],
    [
      ['GET', '/models/catalog?x=1'],
      ['DELETE', '/billing/policy'],
      ['POST', '/models/../visibility'],
      ['GET', '/settings'],
    ],
  ],
  [
    'settings',
    adminSettingsPathAllowed,
    ['GET /settings', 'POST /settings', 'GET /settings/email', 'POST /settings/email/test'],
    [
      ['POST', '/settings/email'],
      ['GET', '/settings?x=1'],
    ],
  ],
  [
    'status',
    adminStatusPathAllowed,
    ['GET /core', 'GET /ops', 'GET /ops?days=1', 'GET /ops?days=60'],
    [
      ['GET', '/ops?days=0'],
      ['GET', '/ops?days=61'],
      ['GET', '/ops?days=07'],
      ['GET', '/ops?days='],
      ['GET', '/ops?days=1&days=2'],
      ['GET', '/core?days=1'],
      ['POST', '/core'],
    ],
  ],
  [
    'moderation',
    adminModerationPathAllowed,
    [
      'GET /reports',
      'GET /reports?',
      'GET /reports?status=open&',
      'GET /reports?status=open&cursor=a=b',
      `GET /reports/${report}`,
      `GET /runs/run_1:a@b/replay?text=0&reportId=${report}`,
      `POST /reports/${report}/assign`,
    ],
    [
      ['GET', '/reports?status=a%20b'],
      ['GET', '/reports?x=1'],
      ['GET', '/reports?status=open?reason=spam'],
      ['GET', '/reports#x'],
      ['GET', `/reports/${report}?status=open`],
      ['GET', '/reports/crp_1'],
      ['GET', '/runs/run_1/replay?text=2'],
      ['GET', '/runs/run_1/replay?reportId=x'],
      ['GET', '/runs/%2e./replay'],
      ['POST', `/reports/${report}/assign?text=0`],
    ],
  ],
  [
    'beta',
    adminBetaPathAllowed,
    ['GET /policy', 'POST /invites'],
    [
      ['GET', '/policy/../invites'],
      ['GET', '/policy?x=1'],
      ['GET', 'policy'],
    ],
  ],
];

for (const [area, allowed, open, closed] of tables) {
  test(`the console asks for ${area} by the listed paths alone`, () => {
    for (const call of open) {
      const [method, path] = call.split(' ');
      assert.equal(allowed(method, path), true, call);
    }
    for (const [method, path] of closed) assert.equal(allowed(method, path), false, `${method} ${path}`);
  });
}

test('the file of the usage is told from its other answers', () => {
  assert.equal(adminUsageIsCsv('/export.csv?from=2024-01-01'), true);
  assert.equal(adminUsageIsCsv('/users?q=/export.csv'), false);
});
