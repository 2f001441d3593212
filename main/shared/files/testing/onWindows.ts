import { registerHooks } from 'node:module';
import type { TestContext } from 'node:test';
import { pathToFileURL } from 'node:url';

// Its paths over this disk. It has no flags that refuse links.
const disk = `import fs from 'node:fs/promises';
  const onDisk = one => (typeof one === 'string' ? one.replaceAll('\\\\', '/') : one);
  export default new Proxy(fs, { get: (_, name) => (...given) => fs[name](...given.map(onDisk)) });`;
const moduleOf = (source: string) => `data:text/javascript,${encodeURIComponent(source)}`;
const THERE = new Map([
  ['node:path', 'node:path/win32'],
  ['node:fs', moduleOf(`export * from 'node:fs'; export const constants = { O_RDONLY: 0 };`)],
  ['node:fs/promises', moduleOf(disk)],
]);

/** Until the test ends, this loads a module, and what it imports, as Windows has them. */
export function onWindows(t: TestContext): <Module>(path: string) => Promise<Module> {
  const hooks = registerHooks({
    resolve(name, context, next) {
      if (!context.parentURL?.endsWith('?windows')) return next(name, context);
      return next(THERE.get(name) ?? (name.startsWith('.') ? `${name}?windows` : name), context);
    },
  });
  const here = process.platform;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: here });
    hooks.deregister();
  });
  return path => import(`${pathToFileURL(path)}?windows`);
}
