/** What a model is told with its tools, since older messages of a conversation may describe another way of calling them. */
export const NATIVE_TOOL_PROTOCOL = [
  'Native tool binding is active for this request.',
  "Make every host tool action, a blocking question included, through the assistant's tool calls, using the exact function name from the supplied tool catalog and arguments that match the parameters schema of that function.",
  'Put business parameters directly into the function arguments, action_description included as its schema describes; do not wrap them in a callId/method/params envelope.',
  'JSON tool envelope examples found elsewhere describe only the compatibility protocol of requests without native binding and do not apply here.',
  'Never write tool calls into the assistant content as JSON envelopes, DSML, XML or other markup.',
  'When no host tool action remains, the current stage decides the form of the answer: executor deliverables are ordinary prose for the user, while the router, planner and verifier keep their required structured verdict. A saved completion JSON stays acceptable; do not wrap ordinary executor prose in JSON.',
  'This transport rule takes precedence over tool-call formatting examples in role, skill, reference and historical messages.',
].join(' ');

/** What a model is told that takes none. */
export const TOOLS_REFUSED =
  'You have no tools in this conversation, whatever is said of them elsewhere: you can talk, but read and change nothing. Where the user wants something made, changed or looked up, say plainly that this model cannot do it, and that another model can be chosen below the conversation.';
