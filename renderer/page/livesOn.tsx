/** Rows of a chat are unmounted out of sight. What would break by that keeps its row: a widget, a sound, the focus. */
import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react';

/** So many at most, the newest: each costs as much as a row in sight. */
const MOST = 6;

/** The rows of one list that live on, by their keys. */
export function createLivingRows() {
  const holds = new Map<symbol, string>();
  return {
    hold(key: string): () => void {
      const mine = Symbol(key);
      holds.set(mine, key);
      return () => void holds.delete(mine);
    },
    keys: (): readonly string[] => [...new Set([...holds.values()].reverse())].slice(0, MOST),
  };
}

export type LivingRows = ReturnType<typeof createLivingRows>;

const Row = createContext<{ hold(): () => void } | null>(null);

export function LivingRow({ rows, id, children }: { rows: LivingRows; id: string; children: ReactNode }) {
  const row = useMemo(() => ({ hold: () => rows.hold(id) }), [rows, id]);
  return <Row value={row}>{children}</Row>;
}

/** Keeps the row around the component mounted, for as long as it says so. */
export function useLivesOn(livesOn = true) {
  const row = useContext(Row);
  useEffect(() => (livesOn ? row?.hold() : undefined), [row, livesOn]);
}
