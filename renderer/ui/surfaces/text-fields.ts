/** Fields whose keys are meant for them: a slider leaves most of them to what is around it. */
export const TEXT_FIELDS = 'input:not([type="range"]), textarea, [contenteditable="true"]';
