/*
 * Gives sentences of refusal to blamedParts with one request body and compares the parts it
 * returns, their order included. Each case starts with an empty set of refused parts, so trouble
 * with roles yields 'roles' and not yet 'system'.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blamedParts, type RequestPart } from './refused-parts.ts';

test('a refusal costs only what it speaks of, and nothing where it speaks of something else', () => {
  // Three optional members are present, so 'unknown field', which names none, blames all three in
  // the order of the module's own list. The tools need an entry, as an empty list is not blamed.
  const body = { tools: [{}], tool_choice: 'auto', stream_options: {}, max_completion_tokens: 9 };
  const cases: [refusal: string, parts: RequestPart[]][] = [
    ['registry/gemma does not support tools', ['tools']],
    ['No endpoints found that support tool use', ['tools']],
    ['"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set', ['tools']],
    ['Unrecognized request argument supplied: stream_options', ['stream_options']],
    ['{"type":"extra_forbidden","loc":["body","stream_options"]}', ['stream_options']],
    ['unknown field', ['stream_options', 'max_completion_tokens', 'tool_choice']],
    ['System message must be at the beginning.', ['roles']],
    ['Conversation roles must alternate user/assistant', ['roles']],
    ["Unexpected role 'user' after role 'tool'", ['roles']],
    // These are right, and the next request may be better.
    ["Invalid schema for function 'fb_x': tools[3].function.parameters has no type", []],
    ["messages with role 'tool' must be a response to a message with 'tool_calls'", []],
    ['max_completion_tokens is too large: 65536', []],
    ['The model `gone` does not exist', []],
  ];
  for (const [refusal, parts] of cases)
    assert.deepEqual(blamedParts(refusal, body, new Set()), parts, refusal);
});
