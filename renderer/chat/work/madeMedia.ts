/** The pictures, sounds and films that a run of the agent kernel worked on, as the rows of its calls tell. */
import {
  type AssistantRunMediaOutputFact,
  readAssistantRunMediaOutputFact,
} from '../../../core-adapter/attachments/mediaOutput.ts';
import type { AssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { duration } from '../state/figures.ts';
import type { ChatWords, Speech } from '../state/lines.ts';

type NotKept = AssistantRunMediaOutputFact['notKept'][number];

const WHY_NOT = {
  too_large: 'mediaTooLarge',
  too_many: 'mediaTooMany',
  total_too_large: 'mediaTooMany',
  unsupported_type: 'mediaWrongKind',
  invalid_name: 'mediaWrongKind',
  empty: 'mediaEmpty',
  unreadable: 'mediaFailed',
  store_failed: 'mediaFailed',
} as const satisfies Record<NotKept['reason'], keyof ChatWords>;

export interface MadeMedia {
  /** As a message shows its files. */
  files: { attachmentId: string; name: string; mimeType: string; size: number }[];
  notKept: string[];
}

export function madeMedia(plane: AssistantRunKernelReadPlane | null, { t }: Pick<Speech, 't'>): MadeMedia {
  const facts = (plane?.toolCalls ?? []).flatMap(({ media }) => readAssistantRunMediaOutputFact(media) ?? []);
  return {
    files: facts.flatMap(({ outputs }) =>
      outputs.map(({ attachmentId, name, mime, bytes }) => ({ attachmentId, name, mimeType: mime, size: bytes })),
    ),
    notKept: facts.flatMap(({ notKept }) =>
      notKept.map(({ name, reason }) => t.mediaNotKept(name, t[WHY_NOT[reason]])),
    ),
  };
}

/** What a call found out of each file: `talk.mp4 · 1920 × 1080 · 2 min 5 s`. */
export function mediaLines(media: unknown, speech: Speech): string[] {
  const { facts = [] } = readAssistantRunMediaOutputFact(media) ?? {};
  return facts.map(({ name, width, height, durationSec, container }) =>
    [
      name ?? container,
      width && height ? `${width} × ${height}` : null,
      durationSec ? duration(durationSec * 1_000, speech) : null,
    ]
      .filter(Boolean)
      .join(' · '),
  );
}
