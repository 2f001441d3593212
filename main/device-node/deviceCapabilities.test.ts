import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getDesktopDeviceCapabilities, getDesktopDeviceCapabilityStatus } from './deviceCapabilities.ts';

test('a capability is listed where this computer has a way to do it', () => {
  const plain = getDesktopDeviceCapabilities({ platform: 'linux', computer: null, appScriptsOn: true });
  assert.deepEqual(plain.slice(-4), ['clipboard_write', 'project_file_save', 'folder_auto_create', 'observe_merge']);
  const features = new Set(['ax-elements', 'ax-focused']);
  const computer = {
    supports: (feature: string) => features.has(feature),
    stepCapabilities: () => ['window_ops', 'scroll'],
  };
  const mac = () => getDesktopDeviceCapabilities({ platform: 'darwin', computer, appScriptsOn: true });
  const more = ['run_command', 'project_file_save', 'folder_auto_create', 'ax_elements', 'hit_zoom_batch'];
  assert.deepEqual(mac().slice(16), [...more, 'window_ops', 'observe_merge', 'app_script_native_apps']);
  features.delete('ax-focused');
  assert.equal(mac().includes('hit_zoom_batch'), false);
  computer.stepCapabilities = () => Array.from({ length: 99 }, (_, at) => `step_${at}`);
  assert.equal(mac().length, 64);
  const status = getDesktopDeviceCapabilityStatus(['scroll']);
  assert.deepEqual(status, {
    scroll: 'executable',
    vesk_use: 'executable',
    desktop_dispatch: 'executable',
    live_surface: 'interactive_only',
    mobile_handoff: 'stub',
  });
});
