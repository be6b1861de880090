// A maker of releases with a certificate of his own. What Windows tells of a signature is read from the file itself: in an
// installer it is the one that Windows knows; in a program of the stand-ins, which are scripts, it is their last line.
import { spawnSync } from 'node:child_process';
import { createPrivateKey, sign, verify, X509Certificate } from 'node:crypto';
import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { SignatureReport } from '../../desktop/release/trust/windows-signature.ts';

const MARK = '\n//# signature ';

export interface Publisher {
  /** Holds the certificate and its key. */
  folder: string;
  /** In upper-case hex. */
  sha256: string;
  signProgram(text: string): string;
  signInstaller(path: string): void;
}

export function createPublisher(folder: string, name = 'Quillion Studio'): Publisher {
  const [key, certificate] = [join(folder, 'maker-key.pem'), join(folder, 'maker.pem')];
  const args = 'req -x509 -nodes -days 2 -newkey rsa:2048 -addext extendedKeyUsage=codeSigning'.split(' ');
  run('openssl', [...args, '-subj', `/CN=${name}`, '-keyout', key, '-out', certificate]);
  return {
    folder,
    sha256: new X509Certificate(readFileSync(certificate)).fingerprint256.replaceAll(':', ''),
    signProgram(text) {
      const signature = sign('sha256', Buffer.from(text), createPrivateKey(readFileSync(key)));
      const parts = [signature.toString('base64'), readFileSync(certificate).toString('base64')];
      return `${text}${MARK}${parts.join(' ')}`;
    },
    signInstaller(path) {
      run('osslsigncode', [
        'sign',
        '-certs',
        certificate,
        '-key',
        key,
        '-in',
        path,
        '-out',
        `${path}.signed`,
      ]);
      renameSync(`${path}.signed`, path);
    },
  };
}

/** Plays the inspection by Windows, on which the folder's maker is known and nobody else. */
export const inspectAs =
  (folder: string) =>
  async (path: string): Promise<SignatureReport> => {
    const trusted = new X509Certificate(readFileSync(join(folder, 'maker.pem')));
    const isInstaller = readFileSync(path).subarray(0, 2).toString('latin1') === 'MZ';
    const { certificate, isSound, ...version } = isInstaller
      ? inspectInstaller(path, folder)
      : inspectProgram(readFileSync(path, 'utf8'));
    return {
      status: isSound && certificate?.fingerprint256 === trusted.fingerprint256 ? 'Valid' : 'NotTrusted',
      nativeTrust: null,
      publisher: certificate?.subject.replace(/^CN=/, '') ?? null,
      certificate: certificate?.raw.toString('base64') ?? null,
      ...version,
    };
  };

function inspectProgram(text: string) {
  const at = text.lastIndexOf(MARK);
  const [signature = '', encoded = ''] = text.slice(at + MARK.length).split(' ');
  const certificate = at < 0 ? undefined : new X509Certificate(Buffer.from(encoded, 'base64'));
  const signed = Buffer.from(text.slice(0, at));
  return {
    certificate,
    isSound:
      certificate !== undefined &&
      verify('sha256', signed, certificate.publicKey, Buffer.from(signature, 'base64')),
    productName: 'Fabrio',
    productVersion: /^\/\/ Fabrio (\S+)$/m.exec(text)?.[1] ?? '',
  };
}

function inspectInstaller(path: string, folder: string) {
  const maker = join(folder, 'maker.pem');
  const { status } = spawnSync('osslsigncode', ['verify', '-CAfile', maker, '-in', path]);
  const signature = join(folder, 'signature.pem');
  spawnSync('rm', ['-f', signature]);
  spawnSync('osslsigncode', ['extract-signature', '-pem', '-in', path, '-out', signature]);
  const { stdout } = spawnSync('openssl', ['pkcs7', '-in', signature, '-print_certs']);
  const pem = /-----BEGIN[\s\S]+?END CERTIFICATE-----/.exec(String(stdout))?.[0];
  return {
    certificate: pem ? new X509Certificate(pem) : undefined,
    isSound: status === 0,
    productName: versionWord(path, 'ProductName'),
    productVersion: versionWord(path, 'ProductVersion'),
  };
}

/** From the resources of a Windows program: each name there is followed by its value. */
function versionWord(path: string, name: string): string {
  const text = readFileSync(path).toString('utf16le');
  const odd = readFileSync(path).subarray(1).toString('utf16le');
  const pattern = new RegExp(`${name}\0+([^\0]+)\0`);
  return (pattern.exec(text) ?? pattern.exec(odd))?.[1] ?? '';
}

export function run(program: string, args: readonly string[], cwd?: string): void {
  const { status, error, stdout, stderr } = spawnSync(program, args, { cwd });
  if (status !== 0) throw error ?? new Error(`${program} failed: ${stdout}${stderr}`);
}
