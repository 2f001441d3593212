// Runs `run.ts`. Half of a start would be translating our own modules, so what was translated is kept from here on.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/compiled'));
await import('./run.ts');
