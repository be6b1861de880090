// How a person names a skill in a message: "/video-deconstruct" or "$mv".

const COMMAND = /^(?:\/([a-z\d]+(?:[-_][a-z\d]+)+)|\$([a-z\d][a-z\d_-]*))$/i;

/** Of several, the last one counts. */
export function explicitSkillCommand(text: string | undefined): string | undefined {
  return (text ?? '')
    .split(/\s+/)
    .map((word) => COMMAND.exec(word))
    .flatMap((found) => found?.[1] ?? found?.[2] ?? [])
    .findLast((id) => /[a-z]/i.test(id));
}
