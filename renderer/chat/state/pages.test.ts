import test from 'node:test';
import fc from 'fast-check';
import { playPages, STEPS } from './testing/pagePlay.ts';

test('also where pages come and go while they wait, each word and file goes where it was meant, once', async () => {
  const step = fc.tuple(fc.constantFrom(...STEPS), fc.nat(5));
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 30, maxLength: 60 }), steps => playPages(steps)),
    // For a longer look: PLAYS=20000 SEED=8.
    { numRuns: Number(process.env['PLAYS'] ?? 200), seed: Number(process.env['SEED'] ?? 7) },
  );
});
