// How a person names a skill in a message: "/video-deconstruct" or "$mv".

const COMMAND = /^(?:\/([a-z\d]+(?:[-_][a-z\d]+)+)|\$([a-z\d][a-z\d_-]*))$/i;

/** Of several, the last one counts. What is installed may be called otherwise than others are. */
export function explicitSkillCommand(
  text: string | undefined,
  installed: readonly string[] = [],
): string | undefined {
  const idOf = (word: string) => {
    const known = /^[/$]/.test(word) ? installed.find((name) => name === word.slice(1)) : undefined;
    const [, joined, single] = COMMAND.exec(word) ?? [];
    return known ?? joined ?? single ?? [];
  };
  return (text ?? '')
    .split(/\s+/)
    .flatMap(idOf)
    .findLast((id) => /[a-z]/i.test(id));
}
