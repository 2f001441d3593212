/** What the assistant has read of a page. It is kept beside the page, so that the same lines read it then and now. */
import type { Agreeing, Terms } from './agreeing.ts';
import type { Changes, Comparing, Standing } from './comparing.ts';
import type { Controls, PageElement } from './controls.ts';
import type { makeReading, Reading, Seen } from './reading.ts';

/**
 * What may change beside an element that a press binds nobody with: all but the nearest texts, or these, too, since the page was seen
 * to move them by itself.
 */
export type Bears = 'far' | 'near';

/** `read`: the person was asked about what the assistant had read. `ask`: they are to be asked now. */
export type Agreed = Terms | 'read' | 'ask' | null;

interface Kept extends Reading {
  page: Pick<Terms, 'entry' | 'url' | 'at'>;
  /** As the assistant's own work has left it. */
  left?: Reading;
}

export type Memory = ReturnType<typeof makeMemory>;

export function makeMemory(
  { own }: Controls,
  { letters, isSame, isTwin, isAlike, isNumbered, movedTo }: Comparing,
  { areSameTerms, isSamePrice }: Agreeing,
  { ROWS, newReading }: ReturnType<typeof makeReading>,
) {
  const KEPT = Symbol.for('what the assistant has read');
  const BEARS = Symbol.for('what may change beside it');
  const world = globalThis as unknown as { [KEPT]?: Kept; [BEARS]?: WeakMap<Element, Bears> };
  const navigation = (globalThis as { navigation?: { currentEntry: { key: string } | null } }).navigation;
  const root = () => own(document).documentElement;
  const pageNow = () => ({ entry: navigation?.currentEntry?.key ?? null, url: location.href, at: Date.now() });
  function readAll(): Reading {
    const reading = newReading();
    // What can't be read must not keep the assistant from all the rest.
    try {
      reading.note(reading.of(root()), 'first');
    } catch {}
    return reading;
  }

  return {
    /** Before the page is told to the assistant: what changes in between is then no longer the same. `isFirst`: unless it was. */
    notePage(_page: unknown, isFirst?: boolean) {
      if (isFirst && world[KEPT]) return;
      world[KEPT] = { ...readAll(), page: pageNow() };
      world[BEARS] = new WeakMap();
    },

    /**
     * After the assistant's own work: what is near the element may have changed by it, and the fields are as it left them. `readAt` is
     * the element that it was read at, where that is another one.
     */
    noteWork(element: Element, readAt = element) {
      const kept = world[KEPT];
      if (!kept) return;
      kept.page = pageNow();
      kept.left = readAll();
      for (const one of kept.all.values()) one.standing = undefined;
      const seen = kept.all.get(readAt);
      if (seen?.place && !seen.place.isListed && readAt !== element) {
        kept.all.set(readAt, Object.assign(kept.left.of(element), { place: seen.place }));
        return;
      }
      const part = seen?.place && kept.climb(seen, seen.place.steps);
      if (part) kept.note(part, 'latest');
    },

    /**
     * Where something stands by now whose element has gone, or tells of another row of its list: where one alone said the same then, and
     * one alone does now, or else where both are alone of their name.
     */
    findAgain(readAt: Element): Element | null {
      const kept = world[KEPT];
      const seen = kept?.all.get(readAt);
      if (!kept || !seen) return null;
      const then = kept.standing(seen);
      // The only one of a list may have moved down.
      if (readAt.isConnected && !then.place.isListed && !readAt.closest(ROWS)) return null;
      const now = readAll();
      // What lies around a row begins with the same words.
      const kindOf = (node: Element) =>
        [node.localName, node.getAttribute('role'), node.hasAttribute('tabindex')].join(' ');
      const kind = kindOf(readAt);
      type IsLike = (one: Seen, reading: Reading) => boolean;
      const likeIn = (reading: Reading, isLike: IsLike) =>
        // What the assistant's own work has brought there wasn't read.
        [...reading.all.values()].filter(
          one => (reading === now || one.first !== undefined) && kindOf(one.node) === kind && isLike(one, reading),
        );
      const saysTheSame: IsLike = (one, { standing }) => isSame(then, standing(one, then.place));
      const isCalledSo: IsLike = (one, { standing }) => isAlike(then, standing(one, then.place));
      // What stands beside the whole list has all of its rows around it.
      const isInSuchRow: IsLike = (one, reading) => {
        if (!then.place.isListed || !saysTheSame(one, reading)) return false;
        const { isListed, steps } = reading.standing(one).place;
        return isListed && steps === then.place.steps;
      };
      // A tape without a seam has each of its links twice.
      if (then.leadsTo) {
        const nameOf = ({ called }: Standing) => letters(called.join(' '));
        const isMeant = (one: Seen) => nameOf(now.standing(one)) === nameOf(then) && one.node.checkVisibility();
        return likeIn(now, saysTheSame).find(isMeant)?.node ?? null;
      }
      /** One, with the boxes around it that hold nothing else: it lies as deep in them as it did. */
      function alone(reading: Reading, isLike: IsLike): Seen[] {
        const found = likeIn(reading, isLike);
        const isWithin = (one: Seen, outer: Seen) => {
          let at: Seen | null = one;
          while (at && at !== outer) at = reading.climb(at, 1);
          return at !== null;
        };
        return found.every((one, at) => at === 0 || isWithin(one, found[at - 1]!)) ? found : [];
      }
      const classOf = (node: Element) => node.getAttribute('class');
      const isOfItsKind: IsLike = (one, reading) => classOf(one.node) === classOf(readAt) && saysTheSame(one, reading);
      /** In another list somebody else may have the same label, and what lies around it is called after it. */
      const isWhole: IsLike = (one, reading) =>
        then.place.isListed &&
        isOfItsKind(one, reading) &&
        isTwin(then, reading.standing(one, then.place).texts) &&
        !then.beside.some(row => isTwin(then, row));
      for (const isLike of [isWhole, isOfItsKind, saysTheSame, isInSuchRow, isCalledSo]) {
        const [was, is] = [alone(kept, isLike), alone(now, isLike)];
        const again = was.length === is.length ? is[was.indexOf(seen)] : undefined;
        if (again) return again.node;
      }
      return null;
    },

    /**
     * `agreed` is what a person has agreed to; "read" where they were asked about what the assistant had read, and "ask" where
     * they are to be asked now. `readAt`: as for `noteWork`.
     */
    compare(element: PageElement, agreed: Agreed, bears: Bears | null = null, readAt: Element = element) {
      const kept = world[KEPT];
      if (bears) (world[BEARS] ??= new WeakMap()).set(element, bears);
      const borne = world[BEARS]?.get(element);
      const seen = kept?.all.get(readAt);
      const asked = agreed && typeof agreed !== 'string' ? agreed : null;
      const then = asked?.thing ?? (seen && (seen.standing ??= kept!.standing(seen)));
      function look(): { isSame: boolean; moved: Changes | null; isOffer?: boolean } {
        if (!then) return { isSame: true, moved: null };
        const reading = newReading();
        const thing = reading.of(element);
        const now = reading.standing(thing, then.place);
        if (isSame(then, now)) return { isSame: true, moved: null };
        const near = asked?.thing ?? kept!.near(seen!, then.place);
        const nearNow = reading.near(thing, then.place);
        if (isAlike(then, now) && isNumbered({ ...near, ...then }, nearNow)) return { isSame: true, moved: null };
        // What the assistant's own work has put there doesn't go again.
        const mayTurn = !kept?.left || isAlike(then, now);
        // Others have come into its list, and it may have moved there.
        const isOneOfSeveral =
          !then.place.isListed && element.closest(ROWS) !== null && reading.standing(thing).place.isListed;
        const moved = mayTurn && !isOneOfSeveral ? movedTo({ ...near, ...then }, { ...now, ...nearNow }) : null;
        const isOffer = moved?.isOffer ?? false;
        if (!moved || !borne) return { isSame: false, moved: moved?.all ?? null, isOffer };
        const isBorne = Object.keys(moved.near).length === 0 || (borne === 'near' && !moved.isSlide);
        return { isSame: isBorne, moved: isBorne ? null : moved.near, isOffer };
      }
      // The page forgets what was read once nobody controls it any more, as after a long question.
      const isKnown = Boolean(kept || asked?.thing);
      function isStill(): boolean {
        const { before, now: looked } = found;
        if (!look().isSame) return false;
        if (!before || !looked || agreed === 'ask') return true;
        const reading = newReading();
        const now = { ...reading.terms(reading.of(element)), ...pageNow() };
        // A price counts where it was agreed to: then it was the same at that look, too.
        return areSameTerms(before, now) && (isSamePrice(before, now) || !isSamePrice(before, looked));
      }
      const found = {
        ...(isKnown ? look() : { isSame: false, moved: null }),
        isStill,
        before: null as Terms | null,
        now: null as Terms | null,
      };
      if (!agreed) return found;
      const now = agreed === 'ask' ? readAll() : newReading();
      const thing = now.of(element);
      found.now = { ...now.terms(thing), ...pageNow() };
      if (agreed === 'ask') {
        const standing = now.standing(thing);
        found.now.thing = { ...standing, ...now.near(thing, standing.place) };
        found.now.isBlank = now.isBlank(root());
      }
      if (asked?.thing) found.before = asked;
      else if (!asked && kept) {
        // Fields and prices as the assistant left them: "Express" may have cost something.
        const left = kept.left?.all.has(readAt) ? kept.left : kept;
        const was = left.all.get(readAt);
        // What stood on it is what the person was told, whoever has changed it.
        found.before = { ...(was ? left.terms(was, seen) : { fields: [], bill: null }), ...kept.page };
      }
      return found;
    },
  };
}
