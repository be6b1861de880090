// Every user of a machine reaches its own addresses: the program that speaks answers its own user alone.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';

/**
 * Handed to the program as its first argument and put at the front of Python's import path, so the
 * handler under test is the one from this folder.
 */
const WORKERS = join(import.meta.dirname, '../../../workers');
/** Asks as the user of the program, and as another one. */
const PROGRAM = `
import encodings.idna, http.client, json, os, sys, threading
sys.path.insert(0, sys.argv[1])
import cosyvoice_control_server as control

class Service:
    def convert(self, asked):
        return b"what a private recording says"
    health = capabilities = voices = load = speak = convert

server = control.ThreadingHTTPServer(("127.0.0.1", 0), control.handler_for(Service()))

def ask():
    line = http.client.HTTPConnection("127.0.0.1", server.server_port)
    line.request("POST", "/v1/voice-conversion", json.dumps({"source_audio": "/home/anna/diary.wav"}))
    answer = line.getresponse()
    print(answer.status, answer.read().decode(), flush=True)

if os.fork() == 0:
    os.setuid(65534)
    ask()
    os._exit(0)
threading.Thread(target=server.serve_forever, daemon=True).start()
os.wait()
ask()
`;

/**
 * Becomes false for user 0 and a reason text for anybody else, which the test runner shows as the
 * cause of the skip. Changing to user 65534 in the forked child needs that right.
 */
const skip = process.getuid?.() !== 0 && 'only the first user can ask as another one';

test('whoever else uses the machine hears none of its user’s recordings', { skip }, () => {
  const told = execFileSync('python3', ['-c', PROGRAM, WORKERS], { encoding: 'utf8' });
  // The parent waits for its child before asking for itself, so the first line belongs to the
  // other user and the second to the server's own.
  const [refused, heard] = told.trim().split('\n');
  assert.equal(refused, '403 {"detail": "COSYVOICE_CALLER_REFUSED"}');
  assert.equal(heard, '200 what a private recording says');
});
