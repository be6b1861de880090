/** What a model is told with its tools, since older messages of a conversation may describe another way of calling them. */
export const NATIVE_TOOL_PROTOCOL = [
  'Native tool binding is active for this request.',
  'Make every tool call, a question to the user included, through it: with the exact function name, and with arguments that match its schema.',
  'Never write a call into your answer as JSON, XML or other markup, whatever skills, references or earlier messages show.',
  'When no call remains, answer the user in ordinary prose; only where one JSON object is asked for, answer with that.',
].join(' ');

/** What a model is told that takes none. */
export const TOOLS_REFUSED =
  'You have no tools in this conversation, whatever is said of them elsewhere: you can talk, but read and change nothing. Where the user wants something made, changed or looked up, say plainly that this model cannot do it, and that another model can be chosen below the conversation.';
