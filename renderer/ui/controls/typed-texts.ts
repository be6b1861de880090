/** What somebody has written in this window, or pasted: he needn't read it again. */
export function createTypedTexts() {
  const texts = new Set<string>();
  return Object.freeze({
    has: (text: string): boolean => texts.has(text),
    follow(page: Pick<Document, 'addEventListener'>): void {
      const note = ({ target }: Event) => {
        if (
          target instanceof HTMLTextAreaElement ||
          (target instanceof HTMLInputElement && target.type === 'text')
        )
          texts.add(target.value);
      };
      page.addEventListener('change', note, { capture: true });
    },
  });
}

export const typedTexts = createTypedTexts();
