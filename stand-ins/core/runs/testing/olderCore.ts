import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import type { LocalCore } from '../../localCore.ts';

/** Answers like a Core that has no text segments yet and takes no source of a stop. What comes back undoes it. */
export function playOlderCore(core: LocalCore): () => void {
  const refusal = (code: string) => ({ ok: false, error: { code, message: 'This Core is older.' } });
  const undo = [
    core.steer(runRoutes.textSegments, { status: 404, body: refusal('not_found') }),
    core.steer(runRoutes.cancel, {
      status: 400,
      body: refusal('run_cancel_invalid'),
      when: ({ text }) => /"(?:source|cancelSource)"/.test(text),
    }),
  ];
  return () => {
    for (const one of undo) one();
  };
}
