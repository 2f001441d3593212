import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeLiveSurfaceAnnotationAnchor as anchor,
  normalizeLiveSurfaceAnnotation as annotation,
  inferCoordinateUnit,
} from './annotations.ts';
import {
  buildLiveSurfaceAnnotationContextAttachment as build,
  normalizeLiveSurfaceTypedLink as link,
} from './links.ts';
import {
  applyLiveSurfaceVisibilityPolicy as apply,
  normalizeLiveSurfaceEventKind,
  normalizeLiveSurfaceVisibilityPolicy as policy,
} from './policy.ts';

test('who may see what is known of a surface', () => {
  const seen = (value: unknown, fallback?: boolean) => {
    const got = policy(value, fallback);
    return got && [got.visibilityState, got.modelVisible, got.modelVisibleTextAllowed, got.userVisible];
  };
  const rows: [unknown, boolean | undefined, unknown][] = [
    [{}, undefined, undefined],
    ['text', undefined, undefined],
    [{}, false, ['unknown', false, false, true]],
    [{ tool: 'juggler', modelVisible: true }, undefined, ['unknown', false, false, true]],
    [{ type: 'live_surface.visibility_policy' }, undefined, ['unknown', true, true, true]],
    [{ schema: 'unknown' }, undefined, ['unknown', false, false, true]],
    [{ state: 'internal', modelVisible: true, userVisible: true }, undefined, ['runtime_only', false, false, false]],
    [{ state: 'private' }, undefined, ['hidden', false, false, false]],
    [{ state: 'private', userVisible: true }, undefined, ['hidden', false, false, true]],
    [{ modelVisible: 'enabled' }, false, ['unknown', true, true, true]],
    [{ modelVisible: 'maybe' }, false, ['unknown', false, false, true]],
  ];
  for (const [value, fallback, expected] of rows)
    assert.deepStrictEqual(seen(value, fallback), expected, JSON.stringify(value));
  const items = Array(26).fill(0);
  const got = policy({
    rawContentIncluded: true,
    html: 'x',
    pageText: 'x',
    items,
    box: {},
    n: 3,
    metadata: { domSnapshotIncluded: true },
  })!;
  assert.deepStrictEqual(
    [got.rawContentIncluded, got.metadata.domSnapshotIncluded, got.blockedReasons],
    [false, false, []],
  );
  assert.deepStrictEqual(got.raw, {
    rawContentIncluded: true,
    items: '[array:26]',
    box: '[object]',
    n: 3,
    metadata: '[object]',
  });
  const limited = (maxChars: number) => apply('abcdef', policy({ maxChars }));
  assert.deepStrictEqual([limited(2.9), limited(0), limited(-1), apply('x', undefined)], ['ab', '', 'abcdef', 'x']);
  const kinds = ['tool_call', 'handoff_completed', 'toString'];
  assert.deepStrictEqual(
    kinds.map(kind => normalizeLiveSurfaceEventKind(kind)),
    ['tool_invoked', 'handoff_completed', 'unknown'],
  );
});

test('marks and where they lie', () => {
  const flat = { x: 0.1, y: 0.2, width: 0.5, height: 0.3, sessionId: 's' };
  assert.deepStrictEqual(
    [inferCoordinateUnit({}, [10, 0.5]), inferCoordinateUnit({ unit: 'pixels' }, [0.5])],
    ['px', 'px'],
  );
  const rows: [object, unknown][] = [
    [flat, 'region'],
    [{ css: '.a' }, 'viewport'],
    [{ element_ref: 'e' }, 'element'],
    [{ quote: 'words' }, 'text'],
    [{ target: 'click', selector: '.a' }, 'point'],
    [{ title: 'Page' }, 'viewport'],
    [{ anchorId: 'a' }, undefined],
  ];
  for (const [value, target] of rows) assert.equal(anchor(value)?.target, target, JSON.stringify(value));
  assert.deepStrictEqual(anchor(flat)?.point, { x: 0.1, y: 0.2, unit: 'ratio' });
  assert.equal(anchor({ css: '.a' })?.selector, '.a');
  assert.equal(annotation({ selector: '.a', note: 'x' }), null);
  assert.equal(annotation({ selector: '.a', surfaceId: 'p', sessionId: 's', createdAt: 't' })?.id, 's:p:.a:t');
});

test('links, and what the model reads of marks and links', () => {
  assert.equal(link({ predicate: 'near' })?.linkId, 'conversation:source:near:target');
  assert.equal(link({ status: 'proposed' }), null);
  assert.equal(link({ predicate: 'near', modelVisible: false })?.visibility?.modelVisible, false);
  assert.equal('conversationBinding' in link({ predicate: 'near', sessionId: 's' })!, false);
  const annotations = [
    { id: 'a', selector: '.a', note: 'bigger', rect: { x: 1, y: 2, w: 3, h: 4 } },
    { id: 'b', selector: '.b', visibility: { state: 'hidden' } },
  ];
  const typedLinks = [
    { id: 'l', predicate: 'near', confidence: 0.123456 },
    { id: 'm', predicate: 'far', modelVisible: false },
  ];
  const sent = { binding: { sessionId: 's' }, annotations, typedLinks };
  assert.deepStrictEqual(build(sent).modelVisibleText.split('\n'), [
    'LiveSurfaceAnnotation(id=a; target=element; selector=.a; rect=1,2,3,4 px; note=bigger)',
    'LiveSurfaceTypedLink(id=l; predicate=near; confidence=0.1235)',
  ]);
  assert.equal(build({ ...sent, visibility: { maxChars: 40 } }).modelVisibleText.length, 40);
  const empty = build(null);
  assert.deepStrictEqual(empty, {
    type: 'live_surface.annotations',
    annotations: [],
    modelVisibleText: '',
    metadata: {},
  });
});
