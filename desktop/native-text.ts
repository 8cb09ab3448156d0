/** Chooses between the two languages of the texts that the shell itself shows. */
export type NativeText = (chinese: string, english: string) => string;

export function nativeText(locale: string): NativeText {
  const isChinese = locale.toLowerCase().startsWith('zh');
  return (chinese, english) => (isChinese ? chinese : english);
}
