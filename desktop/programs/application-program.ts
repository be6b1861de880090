// The program of an installed application. It can load nothing by itself but what lies beside it.
import { createRequire } from 'node:module';

createRequire(process.execPath)('./resources/app.mjs');
