/** Messages that are a request of a certain kind, as one of an agent's templates has it. */
import type { AssistantRunIntent } from '../../core-adapter/run-stream/runCreateFields.ts';
import { createAlongNext } from './alongNext.ts';

export const nextIntents = createAlongNext<{ title: string; intent: AssistantRunIntent }>();
