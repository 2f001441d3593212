/** A picture whose bytes stand in the message itself. Whoever can show one beside the chat says how. */
export const writtenPictures = { open(_name: string, _address: string): void {} };
