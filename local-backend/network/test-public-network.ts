// For tests of what is fetched from outside: a small internet of their own, in which the real rules hold.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

interface SmallInternet {
  /** Addresses that lead to servers of the test. */
  addresses: string[];
  /** What the name service of the system answers; a name may have several addresses. */
  hosts: [name: string, address: string][];
}

const MARK = 'FABRIO_TEST_INTERNET';
const SET_UP = `
  set -e; folder="$1"; shift
  ip link set lo up
  for address in $1; do ip addr add "$address" dev lo nodad 2>/dev/null || ip addr add "$address" dev lo; done; shift
  mount --bind "$folder/hosts" /etc/hosts
  # A port may be taken outside as well, and servers leave their tokens in files that are named after theirs.
  sessions="$HOME/.local/state/Fabrio/bridge-sessions"
  mkdir -p -m 700 "$sessions" "$folder/sessions"
  mount --bind "$folder/sessions" "$sessions"
  exec "$@"
`;

/**
 * Starts the calling test file anew, as the same process, where the given addresses and names exist and nothing else does.
 * Answers whether they do: not every machine allows it. `certificate` of the answer is trusted for every name.
 */
export function enterSmallInternet({
  addresses,
  hosts,
}: SmallInternet): { key: string; certificate: string } | undefined {
  const folder = process.env[MARK];
  if (folder !== undefined) {
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    return { key: join(folder, 'key.pem'), certificate: join(folder, 'certificate.pem') };
  }
  const namespaces = process.getuid?.() === 0 ? '-nm' : '-rnm';
  if (spawnSync('unshare', [namespaces, 'ip', 'link', 'set', 'lo', 'up']).status !== 0) return undefined;
  const made = mkdtempSync(join(tmpdir(), 'fabrio-internet-'));
  const known: [string, string][] = [['localhost', '127.0.0.1'], ...hosts];
  writeFileSync(join(made, 'hosts'), known.map(([name, address]) => `${address} ${name}\n`).join(''));
  // Without any name there is no certificate, and no network of one's own.
  if (!makeCertificate(made, addresses, known)) {
    rmSync(made, { recursive: true });
    return undefined;
  }
  const args = ['env', 'unshare', namespaces, 'sh', '-c', SET_UP, 'sh', made, addresses.join(' ')];
  process.execve?.(
    '/usr/bin/env',
    [...args, process.execPath, ...process.execArgv, ...process.argv.slice(1)],
    {
      ...process.env,
      [MARK]: made,
      NODE_EXTRA_CA_CERTS: join(made, 'certificate.pem'),
    },
  );
}

function makeCertificate(folder: string, addresses: string[], hosts: [string, string][]): boolean {
  const names = [...addresses.map((address) => `IP:${address}`), ...hosts.map(([name]) => `DNS:${name}`)];
  const subject = `-subj /CN=test -addext subjectAltName=${[...new Set(names)].join()}`;
  const key = '-x509 -nodes -days 2 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1';
  const files = ['-keyout', join(folder, 'key.pem'), '-out', join(folder, 'certificate.pem')];
  return spawnSync('openssl', ['req', ...key.split(' '), ...subject.split(' '), ...files]).status === 0;
}
