/** Plays scripts for applications: none of them is here, so a script only leaves what it says that it makes. */
import { isRecord } from '../../../shared/reading/read.ts';
import { Refusal, type Subject } from '../runner.ts';

/** One grey point. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mOor6//DwAFhAKA5TQ2nQAAAABJRU5ErkJggg==';
const REFUSED: readonly [pattern: RegExp, reason: string][] = [
  [/\bdo shell script\b|\bdoShellScript\b|\bimport os\b/, 'shell_not_allowed'],
  [/\bObjC\b/, 'objc_bridge_not_allowed'],
];

export const appScriptMethods: Subject = () => ({
  async 'appScript.run'(params) {
    const { app, script, timeoutMs } = params;
    const code = String(script);
    const [, reason] = REFUSED.find(([pattern]) => pattern.test(code)) ?? [];
    if (reason) throw new Refusal('app_script_invalid', { reason });
    const startedAt = Date.now();
    const [, seconds] = /\bdelay (\d+(?:\.\d+)?)/.exec(code) ?? [];
    const takesMs = Number(seconds ?? 0) * 1000;
    await new Promise(resolve => setTimeout(resolve, Math.min(takesMs, Number(timeoutMs))));
    const [, wrong] = /\berror "([^"]*)"/.exec(code) ?? [];
    const outputs =
      app === 'blender'
        ? [{ name: 'render.png', mimeType: 'image/png', dataBase64: PICTURE }, { name: 'scene.blend' }]
        : [];
    return {
      outputs,
      stdout: isRecord(params['blender']) ? 'Blender quit\n' : `${app}: done\n`,
      stderr: wrong ?? '',
      durationMs: Date.now() - startedAt,
      failure: takesMs > Number(timeoutMs) ? 'timed_out' : wrong === undefined ? null : 'script_error',
    };
  },
});
