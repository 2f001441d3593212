import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AutomationSigns, detectAutomationContext } from './automationContext.ts';

const person: AutomationSigns = {
  args: ['/app', '--user-data-dir=/x'],
  hasSwitch: () => false,
  inspectorUrl: undefined,
  webdriver: false,
  env: { PATH: '/bin' },
};
const switched = (...names: string[]) => ({ hasSwitch: (name: string) => names.includes(name) });

const cases: [string, Partial<AutomationSigns>, string[]][] = [
  ['a person', {}, []],
  ['an inspector port', { args: ['--inspect=0'] }, ['node_inspect_flag']],
  ['an inspector that waits', { args: ['--inspect-brk'] }, ['node_inspect_flag']],
  ['a debugging port', { args: ['--remote-debugging-port=9222'] }, ['remote_debugging_flag']],
  ['an automation flag', { args: ['--enable-automation'] }, ['automation_switch']],
  ['a longer flag', { args: ['--enable-automations'] }, []],
  [
    'switches that code added',
    switched('remote-debugging-pipe', 'inspect'),
    ['node_inspect_flag', 'remote_debugging_flag'],
  ],
  [
    'a command line that cannot be asked',
    {
      hasSwitch() {
        throw new Error('no');
      },
    },
    [],
  ],
  ['an inspector opened later', { inspectorUrl: 'ws://127.0.0.1:1/x' }, ['inspector_active']],
  ['a driven page', { webdriver: true }, ['navigator_webdriver']],
  ['the mode of tests', { env: { NODE_ENV: 'TEST' } }, ['test_harness_env']],
  ['another mode', { env: { NODE_ENV: 'testing' } }, []],
  ['a harness variable without a value', { env: { PW_TEST_X: '' } }, ['test_harness_env']],
  ['a build server', { env: { CI: '1' } }, ['test_harness_env']],
  ['no build server', { env: { CI: 'false' } }, []],
  [
    'several signs of one kind',
    { args: ['--remote-debugging-port=1', '--inspect'], ...switched('remote-debugging-port', 'enable-automation') },
    ['automation_switch', 'node_inspect_flag', 'remote_debugging_flag'],
  ],
];
for (const [name, signs, reasons] of cases) {
  test(`at the controls: ${name}`, () => {
    assert.deepEqual(detectAutomationContext({ ...person, ...signs }), { automated: reasons.length > 0, reasons });
  });
}
