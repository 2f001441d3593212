/** What a finished run of the Local Runner proposes next, and what it could not verify. */
import { isRecord, own } from '../../../shared/reading/read.ts';
import {
  type AssistantAgentNextAction,
  assistantAgentRelativePath,
  readAssistantAgentNextActions,
} from './agentNextActions.ts';
import { readAssistantAgentTaskVerification } from './agentTaskStepReaders.ts';

/** Of the Runner's answer about a run, or of its row about the end. */
export function readRunNextActions(value: unknown): AssistantAgentNextAction[] {
  const listed = isRecord(value) ? (own(value, 'nextActions') ?? own(value, 'next_actions')) : value; // assumed
  return readAssistantAgentNextActions(listed);
}

export const readRunVerification = readAssistantAgentTaskVerification;

/** A folder below the project's, or the empty text for the project itself; null when it leads out. */
export const safeRunRelativePath = assistantAgentRelativePath;

/** Runs the command in this folder, wherever the terminal is. The folder's name is never part of the command. */
export const terminalRunLine = (command: string, folder: string): string =>
  `cd -- '${folder.replaceAll("'", String.raw`'\''`)}' && ${command}`;
