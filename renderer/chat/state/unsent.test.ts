import test from 'node:test';
import fc from 'fast-check';
import { play, STEPS } from './testing/play.ts';

test('whatever a person, a line, the service and a second device do, each word goes where it was meant, once', () => {
  const step = fc.tuple(fc.constantFrom(...STEPS), fc.nat(5));
  fc.assert(
    fc.property(fc.array(step, { maxLength: 60, size: 'max' }), steps => play(steps)),
    // For a longer look: PLAYS=300000 SEED=8.
    { numRuns: Number(process.env['PLAYS'] ?? 5_000), seed: Number(process.env['SEED'] ?? 7) },
  );
});
