/** What the assistant reads of a page: its outline, its text, its picture. */
import type { Protocol } from 'devtools-protocol';
import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import { inAppBrowserSensitiveFieldOfNameV1 } from '../../../core-contracts/browser/actionRisk.ts';
import type { Clock } from '../../../shared/clock.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { renderAxSnapshot } from './axSnapshot.ts';
import type { BrowserRuns, ExecutorHost } from './browserRuns.ts';
import { type ActionResult, type Call, Failure, orNull } from './calls.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import { type AxNode, snapshotVisibility } from './inAppBrowserVisibility.ts';
import type { Navigation } from './navigation.ts';
import type { Cdp, PageAccess } from './pageAccess.ts';
import { createPagePicture } from './pagePicture.ts';
import { scriptedControls } from './scriptedControls.ts';
import { isSecureField } from './secureScan.ts';
import type { Targets } from './targets.ts';

export interface PictureCodecs {
  decodePng?: ((bytes: Uint8Array) => ScreenshotBitmap | null) | undefined;
  encodePng?: ((bitmap: ScreenshotBitmap) => Uint8Array | null) | undefined;
  encodeJpeg?: ((bitmap: ScreenshotBitmap, quality: number) => Uint8Array | null) | undefined;
}

export interface ReadingToolsOptions extends PictureCodecs {
  runs: BrowserRuns;
  host: ExecutorHost;
  access: PageAccess;
  targets: Targets;
  withPageFacts: Navigation['withPageFacts'];
  clock: Clock;
}

const { snapshotChars, readCharsMax, screenshotBytes } = IN_APP_BROWSER_V1_LIMITS;
const JPEG_QUALITY = 70;
/** Who points at what they see in the picture would else press something beside it. */
const otherSize = ({ width, height }: { width: number; height: number }) =>
  `The page is ${width} × ${height} pixels, drawn at another size here: x and y count in those of the page.`;

const oneLine = (text: string, max: number) => cut(text.replace(/[\u0000-\u001f\u007f-\u009f\s]+/g, ' ').trim(), max);

/** The page's own tree, and that of each frame of its site under the element that holds it. */
async function accessibilityTrees(cdp: Cdp) {
  const framesOf = ({ childFrames = [] }: Protocol.Page.FrameTree): string[] =>
    childFrames.flatMap(child => [child.frame.id, ...framesOf(child)]);
  const [top, main] = await Promise.all([orNull(cdp('Page.getFrameTree')), cdp('Accessibility.getFullAXTree')]);
  const frames = new Map<number, readonly AxNode[]>();
  await Promise.all(
    (top ? framesOf(top.frameTree) : []).map(async frameId => {
      const [owner, tree] = await Promise.all([
        orNull(cdp('DOM.getFrameOwner', { frameId })),
        orNull(cdp('Accessibility.getFullAXTree', { frameId })),
      ]);
      if (owner && tree?.nodes) frames.set(owner.backendNodeId, tree.nodes);
    }),
  );
  return { nodes: main?.nodes ?? [], frames, document: top?.frameTree.frame.loaderId ?? null };
}

export function createReadingTools(options: ReadingToolsOptions) {
  const { runs, host, access, targets, withPageFacts, clock, decodePng, encodePng, encodeJpeg } = options;

  async function snapshot(call: Call<'browser.snapshot'>): Promise<ActionResult> {
    const { tabId, cdp } = access.cdpOf(call);
    runs.mark(call.run, tabId, call.request.label);
    await orNull(access.callGlobal(cdp, EXECUTOR_FIXED_FUNCTIONS.notePage));
    const [{ nodes, frames, document }, layout] = await Promise.all([accessibilityTrees(cdp), targets.pageLayout(cdp)]);
    const all = [...nodes, ...[...frames.values()].flat()];
    const placeOf = (id: number | undefined) => {
      const at = id === undefined ? null : (layout?.locate(id) ?? null);
      return at && { doc: layout!.docs[at.doc]!, index: at.index };
    };
    const hidden = layout && snapshotVisibility(all, layout);
    const scripted = layout && scriptedControls(layout);
    const whole = (tree: readonly AxNode[]) => scripted?.withSpans(tree) ?? tree;
    const { text, refs } = renderAxSnapshot(whole(nodes), snapshotChars, {
      frames: new Map([...frames].map(([id, tree]) => [id, whole(tree)])),
      visibility: id => (scripted?.isShownByLabel(id) ? null : (hidden?.(id) ?? null)),
      isPressable: (id, holdsControls) => scripted?.isPressable(id, holdsControls) ?? false,
      signOf: (id, told) => scripted?.signOf(id, told) ?? '',
      placeholderOf(id) {
        const at = placeOf(id);
        return at?.doc.attribute(at.index, 'placeholder') ?? '';
      },
      isOption: id => placeOf(id)?.doc.nodeName(placeOf(id)!.index) === 'OPTION',
      isSecret({ backendDOMNodeId, name }) {
        const at = placeOf(backendDOMNodeId);
        // Nobody can tell what kind of field it is.
        if (!at) return true;
        return (
          isSecureField(attribute => at.doc.attribute(at.index, attribute)) ||
          inAppBrowserSensitiveFieldOfNameV1(name?.value) !== null
        );
      },
    });
    runs.snapshots.set(tabId, { document, refs });
    const { title = '', url = '' } = host.executorTab(tabId)?.state ?? {};
    const head = `Page: ${oneLine(title, 200)}${url && ` (${oneLine(url, 300)})`}`;
    const result = runs.done(call, tabId, { text: cut(`${head}\n${text}`, snapshotChars) });
    return withPageFacts(call, tabId, result, text);
  }

  async function read(call: Call<'browser.read'>): Promise<ActionResult> {
    const { tabId, cdp } = access.cdpOf(call);
    runs.mark(call.run, tabId, call.request.label);
    const text = await access.readText(cdp);
    const limit = Math.min(call.args.maxChars ?? readCharsMax, readCharsMax);
    return withPageFacts(call, tabId, runs.done(call, tabId, { text: cut(text, limit) }), text);
  }

  function encoded(bitmap: ScreenshotBitmap) {
    const png = encodePng!(bitmap);
    if (png && png.length <= screenshotBytes) return { bytes: png, mimeType: 'image/png' };
    const jpeg = png && encodeJpeg?.(bitmap, JPEG_QUALITY);
    return jpeg ? { bytes: jpeg, mimeType: 'image/jpeg' } : { bytes: png, mimeType: 'image/png' };
  }

  const picture = createPagePicture({ access, targets, clock, decode: decodePng });

  async function screenshot(call: Call<'browser.screenshot'>): Promise<ActionResult> {
    const tab = access.cdpOf(call);
    const { tabId, cdp } = tab;
    const { ref, fullPage } = call.args;
    if (!decodePng || !encodePng) throw new Failure('mask_unavailable', 'This build cannot mask screenshots.');
    runs.mark(call.run, tabId, call.request.label);
    await orNull(access.callGlobal(cdp, EXECUTOR_FIXED_FUNCTIONS.notePage, [true]));
    const extra = ref === undefined ? {} : { rect: (await picture.boxOf(tab, ref)).rect };
    const bitmap = await (ref !== undefined
      ? picture.ofElement(call, tab, ref)
      : fullPage
        ? picture.ofPage(call, tab)
        : picture.ofView(tab));
    const { bytes, mimeType } = encoded(bitmap);
    if (!bytes || bytes.length === 0) throw new Failure('capture_failed');
    if (bytes.length > screenshotBytes) throw new Failure('screenshot_too_large');
    const { width, height } = bitmap;
    const page = ref === undefined && !fullPage ? await orNull(picture.sizeOf(tab)) : null;
    // By a fine screen, or by the person who zoomed it.
    const message = page && Math.abs(page.width - width) > 1 ? otherSize(page) : null;
    const taken = { mimeType, data: Buffer.from(bytes).toString('base64'), width, height, maskApplied: true };
    return runs.done(call, tabId, { ...extra, ...(message && { message }), screenshot: taken });
  }

  return { snapshot, read, screenshot };
}
