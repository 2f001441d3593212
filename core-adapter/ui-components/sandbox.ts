/** Reads where a widget's document lies and what it may use in its frame. */
import { UI_COMPONENT_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import {
  LIB,
  SANDBOX_LIBS,
  SANDBOX_NEEDS,
  UI_SANDBOX_CSP_PROFILE,
  UI_SANDBOX_PROTOCOL,
  UI_WIDGET_RUNTIME_VERSION,
} from '../../core-contracts/ui-components/values.ts';
import { ifReads, list, or, type Read, record, where } from '../../shared/reading/read.ts';
import { digest, int, is, like, oneOf } from '../../shared/reading/values.ts';
import { allDiffer, oneLine } from './specs/forms.ts';

const library = oneOf(SANDBOX_LIBS);
const nameOf = (versioned: string) => versioned.slice(0, versioned.lastIndexOf('@'));

const sandbox = record({
  artifactId: oneLine(512),
  artifactVersionId: oneLine(512),
  contentHash: digest,
  byteLength: int(1, UI_COMPONENT_LIMITS.sandboxBytes),
  csp: is(UI_SANDBOX_CSP_PROFILE),
  allowedLibs: list(
    where(like(LIB), value => library(nameOf(value)) !== undefined),
    SANDBOX_LIBS.length,
  ),
  protocol: is(UI_SANDBOX_PROTOCOL),
  needs: or(where(list(oneOf(SANDBOX_NEEDS), SANDBOX_NEEDS.length, 1), allDiffer), []),
  autoHeight: or(is(true), false),
  widgetRuntime: ifReads(is(UI_WIDGET_RUNTIME_VERSION)),
  contentHeight: ifReads(int(1, 100_000)),
});
export type UiSandbox = Read<typeof sandbox>;
export const readUiSandbox = (value: unknown): UiSandbox | null => sandbox(value) ?? null;
