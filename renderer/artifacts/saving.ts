/** The person presses a button, and the file lies on their computer. That press is their word for Core's plan. */
import type {
  ArtifactVersionRef,
  NativeArtifactPlan,
  NativeArtifactRequest,
} from '../../window-contract/requests/artifactNative.ts';
import { reviewDigestOf } from '../page/approvalReview.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { putIntoProject } from './intoProject.ts';
import { setWay, shelf } from './shelf.ts';

const { artifactNative } = api;
type Planned = { success: true; plan: NativeArtifactPlan } | (Refusal & { bindingId?: string });

async function carryOut(of: ArtifactVersionRef, plan: () => Promise<Planned>) {
  const { artifactVersionId } = of;
  const way = { command: null, refusal: null };
  setWay(artifactVersionId, way);
  const refused = (refusal: Refusal) => setWay(artifactVersionId, { command: null, refusal });
  const planned = await ask(plan());
  if (isRefusal(planned)) {
    const bindingId = 'bindingId' in planned ? planned.bindingId : undefined;
    const put = bindingId ? await putIntoProject(of, bindingId) : planned;
    // Another account may be here by now.
    if (shelf.get().onTheirWay[artifactVersionId] !== way) return;
    return isRefusal(put) ? refused(put) : setWay(artifactVersionId, { ...way, inProject: put });
  }
  const { commandId, planId } = planned.plan;
  const reviewDigest = await reviewDigestOf(api.core, { kind: 'command_plan', id: planId });
  const confirmed = await ask(
    artifactNative.confirm({ ...planned.plan, autoConfirmed: true, ...(reviewDigest && { reviewDigest }) }),
  );
  if (!isRefusal(confirmed)) return;
  // Cancelled meanwhile: the person knows.
  if (shelf.get().onTheirWay[artifactVersionId]?.command?.phase === 'cancelled') return;
  await ask(artifactNative.cancel(commandId));
  refused(confirmed);
}

const act = (of: ArtifactVersionRef, more: Pick<NativeArtifactRequest, 'action' | 'destinationToken'>) =>
  carryOut(of, () => artifactNative.prepare({ ...ref(of), ...more }));
const ref = ({ artifactId, artifactVersionId }: ArtifactVersionRef) => ({ artifactId, artifactVersionId });

export const save = (of: ArtifactVersionRef) => act(of, { action: 'persist' });
export const saveAndOpen = (of: ArtifactVersionRef) => act(of, { action: 'open' });

/** The box opens before anything is asked of Core: closed, nothing has happened. */
export async function saveAs(of: ArtifactVersionRef, fileName: string) {
  const place = await ask(artifactNative.chooseSaveDestination({ fileName }));
  if (isRefusal(place)) return setWay(of.artifactVersionId, { command: null, refusal: place });
  if (place.value) await act(of, { action: 'save_as', destinationToken: place.value.token });
}

export const saveAll = (of: ArtifactVersionRef, format: 'folder' | 'zip', title: string) =>
  carryOut(of, () => artifactNative.preparePackage({ ...ref(of), format, title }));
