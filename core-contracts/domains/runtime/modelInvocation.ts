/** One model call of a runtime's run that succeeded. */
import { exact, nullable, type Read, rules } from '../../../shared/reading/read.ts';
import { id, is, like, object, oneOf } from '../../../shared/reading/values.ts';
import { RuntimeModelSelectionBindingV1 } from '../../account/modelSelection.ts';
import { CATALOG_MODEL_ID } from '../../account/modelValues.ts';
import { canonicalText } from '../../artifacts/forms.ts';

export const RuntimeModelInvocationOutputV1 = object;

export const RuntimeModelInvocationV1 = rules(
  exact({
    type: is('runtime.model_invocation.v1'),
    runtime: RuntimeModelSelectionBindingV1,
    lifecycle: is('succeeded'),
    output: RuntimeModelInvocationOutputV1,
    selectedModelId: like(CATALOG_MODEL_ID),
    decisionSource: oneOf(['core_managed', 'user_picked']),
    receiptId: id('provider_receipt'),
    modelSelectionId: nullable(id('model_selection')),
  }),
  ({ decisionSource, modelSelectionId }, report) => {
    if ((decisionSource === 'user_picked') !== (modelSelectionId !== null)) {
      report('Runtime model selection and decision source are inconsistent.');
    }
  },
);
export type RuntimeModelInvocationV1 = Read<typeof RuntimeModelInvocationV1>;

export const RuntimeModelInvocationResponseV1 = rules(
  exact({ ok: is(true), route: canonicalText(1_024), invocation: RuntimeModelInvocationV1 }),
  ({ route, invocation }, report) => {
    const runId = encodeURIComponent(invocation.runtime.runId.toWellFormed());
    if (route !== `/v1/runtime/runs/${runId}/execute`) {
      report('Runtime model invocation route does not match its run.', 'route');
    }
  },
);
