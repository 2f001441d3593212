/** A file in which each account has a part of its own: two people may have connectors whose credentials have the same names. */
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';

/** Whose that is which was kept before accounts were told apart. Nobody is given it; it is there to be cleared away. */
export const NOBODY = '';

/** Something of which each account has one, made when it is first asked for. */
export function ofEachAccount<One>(make: (account: string) => One): (account: string) => One {
  const made = new Map<string, One>();
  return account => {
    const one = made.get(account) ?? make(account);
    made.set(account, one);
    return one;
  };
}

/** Each of them throws where the file can't be read just now: it holds what is everybody's. */
export interface AccountsFile {
  /** All who have something in it. */
  accounts(): string[];
  load(account: string): unknown;
  /** Null leaves nothing of the account. */
  save(account: string, value: object | null): void;
}

/** What belongs to nobody lies under a name of its own, where it was written before. */
export function createAccountsFile(path: string, ofNobody: string): AccountsFile {
  const read = (): JsonRecord => object(privateFiles.readToChange(path)) ?? {};
  const partsOf = (file: JsonRecord) => object(own(file, 'accounts')) ?? {};

  return {
    accounts() {
      const file = read();
      return [...(own(file, ofNobody) === undefined ? [] : [NOBODY]), ...Object.keys(partsOf(file))];
    },
    load(account) {
      const file = read();
      return account === NOBODY ? own(file, ofNobody) : own(partsOf(file), account);
    },
    save(account, value) {
      const file = read();
      const parts = new Map(Object.entries(partsOf(file)));
      const old = account === NOBODY ? value : own(file, ofNobody);
      if (account !== NOBODY && value) parts.set(account, value);
      else parts.delete(account);
      const accounts = Object.fromEntries(parts);
      privateFiles.writeJson(path, { v: 1, ...(old ? { [ofNobody]: old } : {}), accounts });
    },
  };
}
