/**
 * The choices of the model that picks the next browser action out of a few, and the settings of that model.
 * All values here but `ASSISTANT_RUN_BROWSER_DECISION_STEP_ID` and `BROWSER_DECISION_TIMEOUT_MAX_MS` are assumed.
 */
import { IN_APP_BROWSER_TOOL_NAMES } from './browserAction.ts';

export const ASSISTANT_RUN_BROWSER_DECISION_STEP_ID = 'tool.browser.act';

export const BROWSER_DECISION_LIMITS = {
  maxSteps: 1_000,
  /** The best candidates that a decision keeps. */
  top3: 3,
  latencyMsMax: 600_000,
  costMicroUsdMax: 1_000_000_000,
  maxOptions: 1_000,
} as const;
/** After these the run's own model decided. */
export const BROWSER_DECISION_FALLBACK_OUTCOMES = [
  'low_confidence',
  'timeout',
  'invalid_answer',
  'model_failed',
  'no_options',
] as const;
export const BROWSER_DECISION_OUTCOMES = ['chosen', 'finished', ...BROWSER_DECISION_FALLBACK_OUTCOMES] as const;
export const BROWSER_DECISION_TOOLS = IN_APP_BROWSER_TOOL_NAMES;
/** One of the offered options, by the name that the model was given for it. */
export const BROWSER_DECISION_OPTION = /^[A-Za-z0-9_.:-]{1,120}$/;

/** Who chose the model that takes effect. */
export const BROWSER_DECISION_MODEL_SOURCES = ['user', 'account', 'default', 'none'] as const;
export const BROWSER_DECISION_TIMEOUT_MAX_MS = 600_000;
