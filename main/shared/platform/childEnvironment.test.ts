import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildChildEnv, type ChildEnvContext, type ChildEnvPurpose } from './childEnvironment.ts';

const context: ChildEnvContext = {
  platform: 'darwin',
  env: {
    PATH: '/evil',
    HTTPS_PROXY: 'http://user:secret@proxy',
    OPENAI_API_KEY: 'secret',
    DYLD_INSERT_LIBRARIES: '/evil.dylib',
    LANG: 'zh_CN.UTF-8',
    LC_TIME: '$(evil)',
    TZ: 'Asia/Shanghai',
    DISPLAY: ':0',
  },
  home: '/Users/李 雷',
  temp: '/var/folders/x/T',
  user: 'lilei',
};
const base = {
  PATH: '/usr/bin:/bin:/usr/sbin:/sbin',
  HOME: '/Users/李 雷',
  TMPDIR: '/var/folders/x/T',
  USER: 'lilei',
  LOGNAME: 'lilei',
  LANG: 'zh_CN.UTF-8',
  TZ: 'Asia/Shanghai',
};

test('a child gets the fixed path and well-formed facts of the user, and nothing else', () => {
  assert.deepEqual(buildChildEnv('system-tool', {}, context), base);
  assert.deepEqual(buildChildEnv('system-tool', { extra: { LC_ALL: 'C' } }, { ...context, platform: 'linux' }), {
    ...base,
    DISPLAY: ':0',
    LC_ALL: 'C',
  });
  assert.deepEqual(buildChildEnv('system-tool', {}, { ...context, env: {}, temp: 'relative', user: 'a\nb' }), {
    PATH: base.PATH,
    HOME: base.HOME,
    TMPDIR: '/tmp',
  });
});

test('each purpose has its own path, fixed values and extras', () => {
  const toolchain = `/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin:${base.PATH}`;
  const env = { ...context.env, SHELL: '/bin/zsh', LANG: '$(evil)', SSH_AUTH_SOCK: '/tmp/agent', OPENAI_API_KEY: 'x' };
  const linux: ChildEnvContext = { ...context, platform: 'linux', env };
  const { LANG: _, ...facts } = base;
  const user = { ...facts, PATH: toolchain };
  const cases: [ChildEnvPurpose, Record<string, string>, Record<string, string>][] = [
    ['companion', {}, { ...facts, DISPLAY: ':0' }],
    ['privileged-auth', {}, { PATH: base.PATH, LANG: 'en_US.UTF-8' }],
    ['local-runner', { VESK_LOCAL_RUNNER_HOST: '1', SSH_AUTH_SOCK: '/tmp/a' }, { ...user, SHELL: '/bin/zsh' }],
    [
      'desktop-command',
      {},
      {
        ...user,
        LANG: 'en_US.UTF-8',
        SHELL: '/bin/sh',
        TERM: 'dumb',
        PAGER: 'cat',
        GIT_PAGER: 'cat',
        GIT_TERMINAL_PROMPT: '0',
        LESS: 'FRX',
        NO_COLOR: '1',
      },
    ],
    [
      'user-terminal',
      { SHELL: '/bin/zsh', COLUMNS: '80' },
      { ...user, LANG: 'en_US.UTF-8', TERM: 'xterm-256color', COLORTERM: 'truecolor' },
    ],
  ];
  for (const [purpose, extra, expected] of cases) {
    assert.deepEqual(buildChildEnv(purpose, { extra }, linux), { ...expected, ...extra }, purpose);
    assert.throws(
      () => buildChildEnv(purpose, { extra: { LD_PRELOAD: '/x.so' } }, linux),
      {
        code: 'child_env_name_not_allowed',
      },
      purpose,
    );
  }
  assert.ok(buildChildEnv('privileged-auth', {}, { ...context, home: '' }), 'it needs no home folder');
});

test('what cannot be built safely fails with a code, and its message shows no value', () => {
  const cases: [string, Record<string, string>, Partial<ChildEnvContext>][] = [
    ['child_env_home_unavailable', {}, { home: '' }],
    ['child_env_home_unavailable', {}, { home: 'relative/home' }],
    ['child_env_home_unavailable', {}, { home: '/Users/a:b' }],
    ['child_env_home_unavailable', {}, { home: `/${'a'.repeat(1024)}` }],
    ['child_env_name_not_allowed', { GITHUB_TOKEN: 'hidden' }, {}],
    ['child_env_name_not_allowed', { 'LC_ALL=hidden': 'hidden' }, {}],
    ['child_env_value_invalid', { LC_ALL: 'hidden\0' }, {}],
    ['child_env_value_invalid', { LC_ALL: `hidden${'x'.repeat(4096)}` }, {}],
  ];
  for (const [code, extra, change] of cases) {
    assert.throws(
      () => buildChildEnv('system-tool', { extra }, { ...context, ...change }),
      (error: Error & { code?: string }) => error.code === code && !error.message.includes('hidden'),
      code,
    );
  }
});
