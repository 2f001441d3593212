/** One word of a shell's command, whatever it holds. */
export const shellWord = (text: string) => `'${text.replaceAll("'", `'"'"'`)}'`;
