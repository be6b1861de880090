/** An agent has added, changed or removed skills: whoever lists them reads them again. */
export const SKILLS_CHANGED = 'quillion:skills-changed';
