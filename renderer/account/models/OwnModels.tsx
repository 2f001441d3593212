import { type KeyboardEvent, type PointerEvent, useState } from 'react';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import { sameJson } from '../../../shared/json.ts';
import { Button } from '../../design/Button.tsx';
import { Card } from '../../design/Card.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { GripIcon, PlusIcon, TrashIcon } from '../../design/icons.tsx';
import { Nothing, Refused } from '../../page/Answered.tsx';
import { isGone, useAction } from '../../page/answers.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { Catalog } from './Catalog.tsx';
import { modelWords } from './modelWords.ts';
import './OwnModels.css';
import { useOrder } from './useOrder.ts';

/** Where the dragged row came from, where it would land, and how far the pointer has moved it. */
interface Drag {
  from: number;
  to: number;
  startY: number;
  by: number;
  rowHeight: number;
}

export interface OwnModelsProps {
  models: readonly ModelOption[];
  /** Reads them again. */
  again(): Promise<readonly ModelOption[] | null>;
}

/** The models that the person added. */
export function OwnModels({ models, again }: OwnModelsProps) {
  const t = useWords(modelWords);
  const [isOpen, setIsOpen] = useState(false);
  const removing = useAction(
    (modelId: string) => api.modelSelection.userModels({ operation: 'remove', modelId }),
    modelId => isGone(again, one => one.modelId === modelId),
  );
  const remove = async (modelId: string) => {
    if (await removing.run(modelId)) void again();
  };
  return (
    <Card title={t.ownModels} about={models.length > 1 && t.ownModelsAbout}>
      {models.length > 0 ? (
        <Order
          key={models.map(({ modelId }) => modelId).join()}
          models={models}
          again={again}
          isRemoving={removing.isBusy}
          onRemove={id => void remove(id)}
        />
      ) : (
        <Nothing>{t.noOwnModels}</Nothing>
      )}
      <Refused refusal={removing.refusal}>{t.notRemoved}</Refused>
      <div className="OwnModels-add">
        <Button kind="quiet" size="small" icon={PlusIcon} onClick={() => setIsOpen(true)}>
          {t.addModels}
        </Button>
      </div>
      <Catalog open={isOpen} onClose={() => setIsOpen(false)} onAdded={() => void again()} />
    </Card>
  );
}

const idsOf = (models: readonly ModelOption[]) => models.map(({ modelId }) => modelId);

interface OrderProps extends OwnModelsProps {
  isRemoving: boolean;
  onRemove(modelId: string): void;
}

/** In the order in which they are offered. */
function Order({ models, again, isRemoving, onRemove }: OrderProps) {
  const t = useWords(modelWords);
  const saving = useAction(api.modelSelection.reorderUserModels, async ids => {
    const now = await again();
    return now && sameJson(idsOf(now), ids);
  });
  const { order, move } = useOrder(idsOf(models), async ids => (await saving.run(ids)) !== null);
  const [drag, setDrag] = useState<Drag | null>(null);
  const [told, setTold] = useState('');
  const nameOf = (id: string) => models.find(({ modelId }) => modelId === id)?.displayLabel ?? id;

  const place = (from: number, to: number) => {
    const at = Math.min(Math.max(to, 0), order.length - 1);
    if (at === from) return;
    move(from, at);
    setTold(t.moved(nameOf(order[from]!), at + 1, order.length));
  };
  const onKeyDown = (event: KeyboardEvent, at: number) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (event.key === 'Escape') setDrag(null);
    if (!step) return;
    event.preventDefault();
    place(at, at + step);
  };
  const onPointerDown = (event: PointerEvent<HTMLElement>, from: number) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const rowHeight = event.currentTarget.closest('li')!.getBoundingClientRect().height;
    setDrag({ from, to: from, startY: event.clientY, by: 0, rowHeight });
  };
  const draggedTo = (held: Drag, clientY: number): Drag => {
    const { from, startY, rowHeight } = held;
    const by = Math.min(Math.max(clientY - startY, -from * rowHeight), (order.length - 1 - from) * rowHeight);
    return { ...held, by, to: from + Math.round(by / rowHeight) };
  };
  const onPointerMove = ({ clientY }: PointerEvent) => setDrag(held => held && draggedTo(held, clientY));
  const onPointerUp = ({ clientY }: PointerEvent) => {
    // The last move may not have been drawn yet.
    if (drag) place(drag.from, draggedTo(drag, clientY).to);
    setDrag(null);
  };
  /** The others make room; nothing moves in the document until the row is let go. */
  const shiftOf = (at: number) => {
    if (!drag) return 0;
    const { from, to, by, rowHeight } = drag;
    if (at === from) return by;
    if (at > from && at <= to) return -rowHeight;
    return at < from && at >= to ? rowHeight : 0;
  };

  return (
    <>
      <ol className="OwnModels" data-dragging={drag ? '' : undefined}>
        {order.map((id, at) => (
          <li key={id} data-dragged={drag?.from === at || undefined} style={{ translate: `0 ${shiftOf(at)}px` }}>
            <button
              type="button"
              className="OwnModels-grip"
              aria-label={t.move(nameOf(id), at + 1, order.length)}
              title={t.moveHow}
              onKeyDown={event => onKeyDown(event, at)}
              onPointerDown={event => onPointerDown(event, at)}
              onPointerMove={onPointerMove}
              onPointerUp={onPointerUp}
              onPointerCancel={() => setDrag(null)}
            >
              <GripIcon />
            </button>
            <span className="OwnModels-name">{nameOf(id)}</span>
            <IconButton
              icon={TrashIcon}
              label={t.remove(nameOf(id))}
              size="small"
              disabled={isRemoving}
              onClick={() => onRemove(id)}
            />
          </li>
        ))}
      </ol>
      <p className="Unseen" aria-live="polite">
        {told}
      </p>
      <Refused refusal={saving.refusal}>{t.notOrdered}</Refused>
    </>
  );
}
