/*
 * Drives the transition modules together, from verified releases and installations through plans
 * and journals to settled states. Small builders make valid input, and a shared upgrade helper
 * lets a test replace just the part it is about. The verifiers really run, with answers supplied
 * by callbacks, because the planner recognises only objects that they issued. One test follows an
 * upgrade and its rollback, one goes through the refusals with a single token, and one covers
 * install and uninstall. No installer is run and no installation folder is needed, since the plans
 * only describe paths.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { releaseManifest } from '../../../stand-ins/releases/release-feed.ts';
import { verifyReleaseArtifact } from '../trust/release-verification.ts';
import { createOfflineReleaseDiagnostic, settleDeploymentState } from './deployment-settlement.ts';
import {
  type InstalledState,
  type VerifiedInstallation,
  verifyEmptyInstallTarget,
  verifyInstalledApplication,
} from './deployments.ts';
import { inspectReleaseOperation, reserveReleaseOperation } from './operation-tokens.ts';
import {
  advanceRollbackJournal,
  createRollbackJournal,
  planRollbackJournalPersistence,
  recoverRollbackJournal,
  validateJournal,
  verifyPersistedRollbackJournal,
} from './rollback-journal.ts';
import { planReleaseTransition, type TransitionRequest } from './transition-plan.ts';

/**
 * The cast only quiets the type checker. At run time this is the architecture of the machine
 * running the tests.
 */
const arch = process.arch as 'x64';
const roots = { userDataRoot: '/home/ada/Quillion', projectRoot: '/home/ada/Documents/Fabrio/projects' };
const yes = () => true;
/**
 * Counts up so that every reservation gets an operation id of its own. With the nonce and
 * reservation id fixed, the id is what tells the tokens apart.
 */
let operations = 0;

const token = () =>
  reserveReleaseOperation({
    operationId: `operation-${++operations}`,
    nonce: 'n1',
    reserveOperation: () => ({ reserved: true, reservationId: 'r1' }),
  });

/**
 * The installer is just the text of its version, so '2.0.0' has the same size and digest on every
 * call. That lets separate calls stand for the same release, which the rollback below relies on.
 */
async function releaseOf(version: string, channel = 'stable') {
  const bytes = Buffer.from(version);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const manifest = { ...releaseManifest(version, { size: bytes.length, sha256 }), channel };
  return verifyReleaseArtifact({ manifest, bytes, verifySignature: yes });
}

/**
 * The changes are spread last and win over the defaults. The default digest belongs to no release
 * made by releaseOf, so a test that needs a match has to pass the real one.
 */
const installedState = (version: string, changes: object = {}) => ({
  appId: 'com.quillion.app',
  productName: 'Fabrio',
  publisher: 'Quillion Studio',
  version,
  channel: 'stable',
  arch,
  artifactSha256: 'b'.repeat(64),
  installRoot: '/opt/fabrio',
  deploymentId: 'dep_1',
  updateSequence: 1,
  pendingOperationId: null,
  ...changes,
});
const installation = (state: object): Promise<VerifiedInstallation> =>
  verifyInstalledApplication({ state, inspectInstalled: yes });

/**
 * The overrides come last, and a member given as undefined still replaces the default. That is how
 * the install test takes away the installation and the uninstall test takes away the release.
 */
async function upgrade(more: Partial<TransitionRequest> = {}) {
  return planReleaseTransition({
    ...{
      operation: 'upgrade',
      operationToken: await token(),
      installed: await installation(installedState('2.0.0')),
    },
    ...{ release: await releaseOf('2.1.0'), ...roots },
    ...more,
  });
}

test('an upgrade is swapped in, fails, and is taken back, each step once', async () => {
  const installed = await installation(installedState('2.0.0'));
  const plan = await upgrade({ installed, runtimeEntries: ['python/python.exe'] });
  assert.match(plan.target!.deploymentId, /^dep_[\da-f]{32}$/);
  assert.equal(plan.runtimeEntries![0]!.absolute, '/opt/fabrio/resources/python/python.exe');
  const staged = advanceRollbackJournal(createRollbackJournal({ upgradePlan: plan }), 'staged');
  assert.equal(recoverRollbackJournal(staged).action, 'discard-staging');
  const journal = advanceRollbackJournal(staged, 'swapped');
  // Kept as a function so that the same settlement can be tried twice: the first call gives the
  // state, the second must be refused as a replay.
  const swapped = () => settleDeploymentState({ phase: 'upgrade-swapped', plan, installed, journal });
  const state: InstalledState = swapped();
  assert.equal(state.pendingOperationId, plan.operationId);
  assert.throws(swapped, { code: 'DEPLOYMENT_SETTLEMENT_REPLAY' });
  assert.equal(recoverRollbackJournal(journal).writeOrder[0], 'persist-rollback-required');

  // What lies on the disk says nothing until somebody has confirmed it.
  const stored = JSON.parse(JSON.stringify(advanceRollbackJournal(journal, 'rollback-required')));
  // The JSON round trip keeps the contents but makes a new object, and the authority doesn't come
  // along.
  assert.throws(() => recoverRollbackJournal(stored), { code: 'ROLLBACK_JOURNAL_NOT_AUTHORIZED' });
  const confirmed = await verifyPersistedRollbackJournal({ journal: stored, inspectJournal: yes });
  assert.equal(
    planRollbackJournalPersistence(confirmed).target,
    `${roots.userDataRoot}/updates/rollback-journal.json`,
  );
  // The second round needs an installed 2.0.0 whose digest is that of the real 2.0.0 release. This
  // digest goes into the upgrade's source, from there into the journal's target, and is compared
  // with the release when going back.
  const { sha256 } = (await releaseOf('2.0.0')).artifact;
  const before = await installation(installedState('2.0.0', { artifactSha256: sha256 }));
  const second = await upgrade({ installed: before });
  let way = createRollbackJournal({ upgradePlan: second });
  // Each status has to be passed in turn, and the rollback planner accepts the journal only at the
  // last of the three.
  for (const status of ['staged', 'swapped', 'rollback-required'] as const)
    way = advanceRollbackJournal(way, status);
  // Builds the installation as it stands after the swap. Spreading the plan's target brings its
  // deployment id, digest and sequence 2, and the pending operation names the upgrade. Without
  // these the journal wouldn't match.
  const now = await installation({
    ...installedState('2.1.0'),
    ...second.target,
    pendingOperationId: second.operationId,
  });
  const back = await upgrade({
    operation: 'rollback',
    installed: now,
    release: await releaseOf('2.0.0'),
    journal: way,
  });
  // The version goes back while the sequence goes on: 1 for the first installation, 2 for the
  // upgrade, 3 for the rollback.
  assert.deepEqual([back.fromVersion, back.toVersion, back.target!.updateSequence], ['2.1.0', '2.0.0', 3]);
  // The plan was made from the journal at 'rollback-required', and the settlement gets the one
  // advanced to 'rolled-back'.
  const ended = advanceRollbackJournal(way, 'rolled-back');
  const settled = settleDeploymentState({
    phase: 'rollback-completed',
    plan: back,
    installed: now,
    journal: ended,
  });
  assert.equal(settled.pendingOperationId, null);
  assert.throws(() => advanceRollbackJournal(ended, 'committed'), {
    code: 'ROLLBACK_JOURNAL_TRANSITION_INVALID',
  });
  // The revision of 2 agrees with the two history entries, but the history leaves out 'staged' and
  // ends in 'swapped', while the status still says 'rolled-back'.
  assert.throws(() => validateJournal({ ...ended, history: ['planned', 'swapped'], revision: 2 }), {
    code: 'ROLLBACK_JOURNAL_INVALID',
  });
});

// One token serves all the refusals and then a valid upgrade. That last plan succeeds only if none
// of the refusals used the token up.
test('a plan that breaks a rule is refused, and leaves its token as it was', async () => {
  const stable = await installation(installedState('2.0.0'));
  const busy = await installation(installedState('2.0.0', { pendingOperationId: 'other' }));
  const verified = await releaseOf('2.1.0');
  // Each case changes a valid upgrade just enough to meet one rule, and the code on the left is
  // the refusal expected for it.
  const cases: [string, Partial<TransitionRequest>][] = [
    ['RELEASE_OPERATION_INVALID', { operation: 'repair' as 'upgrade' }],
    ['INSTALLED_STATE_NOT_VERIFIED', { installed: { ...stable } }],
    ['RELEASE_NOT_VERIFIED', { release: { ...verified } }],
    ['RELEASE_OPERATION_PENDING', { installed: busy }],
    ['RELEASE_DOWNGRADE_REJECTED', { release: await releaseOf('2.0.0') }],
    ['RELEASE_CHANNEL_DOWNGRADE_REJECTED', { release: await releaseOf('2.1.0-rc.1', 'rc') }],
    ['RELEASE_ROOTS_INVALID', { userDataRoot: '/opt/fabrio/Quillion' }],
    ['RELEASE_DATA_NAMESPACE_MISMATCH', { projectRoot: '/home/ada/Documents/projects' }],
    ['RELEASE_RUNTIME_PATH_INVALID', { runtimeEntries: ['../Fabrio.exe'] }],
    ['ROLLBACK_JOURNAL_INVALID', { operation: 'rollback', journal: {} }],
  ];
  const operationToken = await token();
  for (const [code, change] of cases) {
    // The code is also passed as the message, so a failure names the case within the loop.
    await assert.rejects(upgrade({ operationToken, ...change }), { code }, code);
  }
  await upgrade({ operationToken });
  await assert.rejects(upgrade({ operationToken }), { code: 'RELEASE_OPERATION_TOKEN_REUSED' });
  // Confirming the reservation again yields a token, but the operation behind it stays used. Being
  // used therefore can't hang on the token object alone.
  const again = await inspectReleaseOperation({ ...operationToken, inspectOperation: yes });
  await assert.rejects(upgrade({ operationToken: again }), { code: 'RELEASE_OPERATION_TOKEN_REUSED' });
});

test('an installation begins in an empty folder, and ends without touching what people have made', async () => {
  const emptyTarget = await verifyEmptyInstallTarget({
    ...{ installRoot: '/opt/fabrio', platform: 'win32', arch, inspectEmpty: yes },
  });
  const install = await upgrade({ operation: 'install', installed: undefined, emptyTarget });
  // An empty target has no source deployment, so the sequence starts at 1.
  assert.deepEqual([install.source, install.target!.updateSequence], [null, 1]);
  settleDeploymentState({ phase: 'install-completed', plan: install });
  const removal = await upgrade({ operation: 'uninstall', release: undefined });
  // The install root is the only path to remove. The preserved paths are compared in order, with
  // user data before projects.
  assert.deepEqual([removal.remove, removal.preserve], ['/opt/fabrio', Object.values(roots)]);
  // The free text given as an error code must not show up as that member, and the slash check
  // below makes sure that no path with a forward slash gets into the diagnostic.
  const told = createOfflineReleaseDiagnostic({ plan: install, errorCode: 'disk full' });
  assert.equal('errorCode' in told, false);
  assert.doesNotMatch(JSON.stringify(told), /\//);
  await assert.rejects(
    verifyInstalledApplication({ state: installedState('2.0.0'), inspectInstalled: () => 'true' }),
    { code: 'INSTALLED_STATE_UNVERIFIED' },
  );
});
