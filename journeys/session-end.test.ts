// The application when its user's session ends under it, as at a log-out or when a remote desktop breaks.
import { after, before, test } from 'node:test';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';

let setup: ApplicationSetup;
before(async () => {
  setup = await openApplicationSetup();
});
after(() => setup.close());

test('the application ends with its session, so the next one can open it', async () => {
  await setup.start();
  setup.endSession();
  await setup.ended();
});
