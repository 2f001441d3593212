/** What belongs to a chat, a memory, a source or anything else that Core knows: a picture of the nearest, and a list of all. */
import { useState } from 'react';
import { KG_NODE_ID } from '../../../core-adapter/knowledge/foundation.ts';
import {
  focusOfNode,
  type GraphNode,
  type Neighborhood,
  readGraphNode,
  readNeighborhood,
} from '../../../core-adapter/knowledge/wiki.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { ArrowLeftIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { foundationResult } from '../parts/results.ts';
import './GraphView.css';
import { wikiWords } from './wikiWords.ts';

export function GraphView({ of }: ViewProps) {
  const { focus, veskId } = isRecord(of) ? of : {};
  return (
    <Around key={`${veskId} ${focus}`} start={String(focus)} veskId={typeof veskId === 'string' ? veskId : null} />
  );
}

function Around({ start, veskId }: { start: string; veskId: string | null }) {
  const t = useWords(wikiWords);
  const [way, setWay] = useState([start]);
  const focus = way.at(-1)!;
  const scope = veskId === null ? {} : { veskId };
  const asked = useAnswer(
    () =>
      part(foundationResult(api.knowledgeFoundation.call('graph.neighborhood', { focus }, scope)), readNeighborhood),
    focus,
  );
  const go = (node: GraphNode) => {
    const next = focusOfNode(node);
    if (next !== null) setWay([...way, next]);
  };
  const back = way.length > 1 && (
    <Button size="small" kind="quiet" icon={ArrowLeftIcon} onClick={() => setWay(way.slice(0, -1))}>
      {t.back}
    </Button>
  );
  if (!asked.answer && asked.refusal?.status === 404) {
    return (
      <div className="VaultView">
        {back}
        <Nothing>{t.notKnown}</Nothing>
      </div>
    );
  }
  return (
    <div className="VaultView">
      {back && <div>{back}</div>}
      <Answered of={asked} lines={6}>
        {around => <Shown around={around} veskId={veskId} onGo={go} />}
      </Answered>
    </div>
  );
}

interface ShownProps {
  around: Neighborhood;
  veskId: string | null;
  onGo(node: GraphNode): void;
}

function Shown({ around: { center, others, truncated }, veskId, onGo }: ShownProps) {
  const t = useWords(wikiWords);
  // More than a list tells, where Core has a node of its own for it.
  const nodeId = center && KG_NODE_ID.test(center.id) ? center.id : null;
  const scope = veskId === null ? {} : { veskId };
  const { answer: node } = useAnswer(
    async () =>
      nodeId === null
        ? null
        : part(foundationResult(api.knowledgeFoundation.call('graph.node', { nodeId }, scope)), readGraphNode),
    nodeId,
  );
  if (!center) return <Nothing>{t.notKnown}</Nothing>;
  const near = others.filter(({ steps }) => steps === 1);
  const far = others.filter(({ steps }) => steps !== 1);
  return (
    <>
      <div className="GraphView-center">
        <div>
          <p>{center.title}</p>
          <small className="Knowledge-quiet">
            {[kindOf(center, t), node?.summary ?? center.summary].filter(Boolean).join(' · ')}
          </small>
        </div>
        <OpenButton node={center} veskId={veskId} />
      </div>
      {near.length > 0 && (
        <div>
          <Picture center={center} near={near.slice(0, 12)} onGo={onGo} />
        </div>
      )}
      {others.length === 0 && <Nothing>{t.nothingNear}</Nothing>}
      <Nodes nodes={near} title={t.related} onGo={onGo} />
      <Nodes nodes={far} title={t.further} onGo={onGo} />
      {truncated && <Nothing>{t.tooMany}</Nothing>}
    </>
  );
}

type T = ReturnType<typeof useWords<typeof wikiWords>>;
const KINDS = ['conversation', 'project', 'note', 'memory', 'knowledge_source', 'artifact', 'tag'] as const;
const kindOf = ({ kind }: GraphNode, t: T) => {
  const known = KINDS.find(one => one === kind);
  return known ? t[known] : kind.replaceAll('_', ' ');
};

function Nodes({ nodes, title, onGo }: { nodes: readonly GraphNode[]; title: string; onGo(node: GraphNode): void }) {
  const t = useWords(wikiWords);
  if (nodes.length === 0) return null;
  return (
    <section>
      <h2>{title}</h2>
      <Rows isWhole>
        {nodes.map(node => (
          <Row key={node.id} title={node.title} about={kindOf(node, t)}>
            {focusOfNode(node) !== null && (
              <Button size="small" onClick={() => onGo(node)}>
                {t.look}
              </Button>
            )}
          </Row>
        ))}
      </Rows>
    </section>
  );
}

/** Leads to the thing itself, where the window has a place for it. */
function OpenButton({ node: { kind, ref, title }, veskId }: { node: GraphNode; veskId: string | null }) {
  const t = useWords(wikiWords);
  if (ref === undefined) return null;
  const scope = veskId === null ? {} : { veskId };
  const ways: Readonly<Record<string, () => void>> = {
    conversation: () => route.openChat(ref),
    note: () => openView('source', { title, filePath: ref, ...scope }),
  };
  const open = Object.hasOwn(ways, kind) ? ways[kind] : undefined;
  return open ? (
    <Button size="small" onClick={open}>
      {t.open}
    </Button>
  ) : null;
}

const [WIDTH, HEIGHT, CHARACTERS] = [400, 270, 18];
const short = (text: string) => (text.length > CHARACTERS ? `${text.slice(0, CHARACTERS - 1)}…` : text);

/** Who cannot see it has the list below. */
function Picture({
  center,
  near,
  onGo,
}: {
  center: GraphNode;
  near: readonly GraphNode[];
  onGo(node: GraphNode): void;
}) {
  const [x, y] = [WIDTH / 2, HEIGHT / 2];
  const placed = near.map((node, at) => {
    const angle = ((at + 0.5) / near.length) * 2 * Math.PI;
    return { node, x: x + Math.sin(angle) * (x - 70), y: y - Math.cos(angle) * (y - 26) };
  });
  return (
    <svg className="GraphView-picture" viewBox={`0 0 ${WIDTH} ${HEIGHT}`} aria-hidden="true">
      {placed.map(one => (
        <line key={one.node.id} x1={x} y1={y} x2={one.x} y2={one.y} />
      ))}
      <circle cx={x} cy={y} r="7" data-center="" />
      <text x={x} y={y + 22}>
        {short(center.title)}
      </text>
      {placed.map(one => (
        // biome-ignore lint/a11y/noStaticElementInteractions: each has a button in the list.
        <g key={one.node.id} onClick={() => onGo(one.node)}>
          <circle cx={one.x} cy={one.y} r="5" />
          <text x={one.x} y={one.y + 17}>
            {short(one.node.title)}
          </text>
        </g>
      ))}
    </svg>
  );
}
