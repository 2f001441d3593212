/** The files of a drop or paste. Text from an office program comes with a picture of itself, and stays text. */
export function givenFiles(given: Pick<DataTransfer, 'files' | 'types'>): File[] {
  const files = [...given.files];
  const isFormatted = given.types.includes('text/html') && given.types.includes('text/plain');
  return isFormatted && files.every(({ type }) => type.startsWith('image/')) ? [] : files;
}
