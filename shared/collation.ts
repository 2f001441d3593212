const english = new Intl.Collator('en');

/** Orders ids as Core does. The default of a computer differs: a Danish one puts "aa" behind "ab". */
export const compareIds = (left: string, right: string): number => english.compare(left, right);
