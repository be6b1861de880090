// What Windows says of the signature of a program.
import { isAbsolute, join } from 'node:path';
import { parsedJson } from '../../../config/contracts/json-values.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import { OFFICIAL_SELF_SIGNED_SHA256 } from '../../../config/contracts/release/release-contract.ts';
import { closed, either, holds, type Of, oneOf, text } from '../../../config/contracts/schema.ts';
import { runCaptured } from '../../../local-backend/processes/captured-run.ts';
import { trustSource } from './windows-trust-source.ts';

const textOrNull = either(text, oneOf(null));

const REPORT = closed({
  status: text,
  /** Why Windows doesn't trust the file; only asked for the maker's own certificate. */
  nativeTrust: textOrNull,
  publisher: textOrNull,
  /** In Base64. */
  certificate: textOrNull,
  productName: text,
  productVersion: text,
});
export type SignatureReport = Of<typeof REPORT>;

const INSPECTION_MS = 60_000;
/**
 * Bounds what is accepted from the child process, whose report includes a whole certificate in
 * Base64.
 */
const MAX_REPORT_BYTES = 64 * 1024;
const POWERSHELL = ['System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'];
/** The path is no part of the command: whatever it holds stays a path. */
const PATH_VARIABLE = 'FABRIO_UPDATE_SIGNATURE_PATH';
const PASSED_ON = ['SystemRoot', 'WINDIR', 'USERPROFILE', 'TEMP', 'TMP'];

/**
 * Runs a PowerShell script in a child process and returns its JSON report once the shape holds. A
 * missing system folder, a non-zero exit, an early end and an unexpected report all give the same
 * failure code. An unsigned file is no failure as such: its status says so, and the publisher and
 * certificate are null.
 */
export async function inspectWindowsSignature(
  filePath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<SignatureReport> {
  // An empty SystemRoot also falls through to WINDIR. The program is then started by its full path
  // under this folder, not looked up through PATH.
  const folder = env.SystemRoot || env.WINDIR;
  if (!folder || !isAbsolute(folder)) return fail('UPDATE_WINDOWS_SIGNATURE_CHECK_FAILED');
  const script = inspectionScript(OFFICIAL_SELF_SIGNED_SHA256);
  // PowerShell expects -EncodedCommand as Base64 over UTF-16LE; with UTF-8 bytes it would read a
  // garbled script. It also spares the script from command-line quoting.
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  const args = ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
  // Variables that are unset or empty are left out, so they don't reach the child as the text
  // 'undefined'.
  const passed = Object.fromEntries(PASSED_ON.flatMap((name) => (env[name] ? [[name, env[name]]] : [])));
  const { stdout, exit, endedBy } = await runCaptured(join(folder, ...POWERSHELL), args, {
    timeout: INSPECTION_MS,
    maxBytes: MAX_REPORT_BYTES,
    env: { ...passed, [PATH_VARIABLE]: filePath },
  });
  // Output is parsed only after a regular end with exit code 0. Otherwise the report stays
  // undefined, which doesn't fit the schema and so fails on the next line.
  const report = exit.code === 0 && !endedBy ? parsedJson(stdout.toString('utf8')) : undefined;
  return holds(REPORT, report) ? report : fail('UPDATE_WINDOWS_SIGNATURE_CHECK_FAILED');
}

/**
 * Only the variable's name and the digest are written into the script; the file path is read from
 * the environment when it runs. The native check is compiled and called only if the status isn't
 * 'Valid' and the certificate has the given digest, so nativeTrust is null in the other cases. The
 * closing '@ must stand at the start of its line, or PowerShell doesn't end the here-string, so it
 * can't be indented.
 */
function inspectionScript(selfSigned: string): string {
  return [
    "$ErrorActionPreference = 'Stop'",
    "$ProgressPreference = 'SilentlyContinue'",
    `$path = $env:${PATH_VARIABLE}`,
    '$signature = Get-AuthenticodeSignature -LiteralPath $path',
    '$version = [Diagnostics.FileVersionInfo]::GetVersionInfo($path)',
    '$certificate = $signature.SignerCertificate',
    '$publisher = $null; $encoded = $null; $digest = $null; $trust = $null',
    'if ($certificate) {',
    '  $names = [Security.Cryptography.X509Certificates.X509NameType]',
    '  $publisher = $certificate.GetNameInfo($names::SimpleName, $false)',
    '  $encoded = [Convert]::ToBase64String($certificate.RawData)',
    '  $sha = [Security.Cryptography.SHA256]::Create()',
    "  $digest = [BitConverter]::ToString($sha.ComputeHash($certificate.RawData)).Replace('-', '')",
    '}',
    `if ($digest -and $signature.Status -ne 'Valid' -and $digest -eq '${selfSigned}') {`,
    "  Add-Type -TypeDefinition @'",
    ...trustSource.trim().split('\n'),
    "'@",
    '  $trust = [FabrioWindowsTrust]::Status($path)',
    '}',
    '[ordered]@{',
    '  status = [string]$signature.Status',
    '  nativeTrust = $trust',
    '  publisher = $publisher',
    '  certificate = $encoded',
    '  productName = [string]$version.ProductName',
    '  productVersion = [string]$version.ProductVersion',
    '} | ConvertTo-Json -Compress',
  ].join('\r\n');
}
