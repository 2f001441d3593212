import { memo, type ReactNode } from 'react';

const SIZE = 40;

interface GroupProps<T> {
  items: readonly T[];
  render(item: T, at: number): ReactNode;
  first: number;
  as: 'div' | 'tbody';
}

const isSame = <T,>(before: GroupProps<T>, now: GroupProps<T>) =>
  before.render === now.render &&
  before.items.length === now.items.length &&
  before.items.every((item, at) => item === now.items[at]);

const Group = memo(
  ({ items, render, first, as: Element }: GroupProps<unknown>) => (
    <Element>{items.map((item, at) => render(item, first + at))}</Element>
  ),
  isSame,
) as <T>(props: GroupProps<T>) => ReactNode;

/**
 * Many items, of which mostly the last one changes: those before it are neither compared one by one nor laid out again.
 * `render` has to be the same function each time, and depends on nothing but its item and place.
 */
export function Groups<T>({
  items,
  render,
  as = 'div',
}: Pick<GroupProps<T>, 'items' | 'render'> & { as?: GroupProps<T>['as'] }) {
  const groups: ReactNode[] = [];
  for (let first = 0; first < items.length; first += SIZE) {
    groups.push(<Group key={first} items={items.slice(first, first + SIZE)} render={render} first={first} as={as} />);
  }
  return groups;
}
