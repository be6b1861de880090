// What a ComfyUI tells that can load models as folders, and nothing else.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buildDiffusersImageWorkflow } from '../local-backend/models/packages/package-route.ts';

/** Every node of the workflow with inputs of any value; only the loader tells what it can load. */
function nodeCatalogue(folders: readonly string[]) {
  const classes = Object.values(buildDiffusersImageWorkflow('any')).map(({ class_type, inputs }) => [
    class_type,
    { input: { required: Object.fromEntries(Object.keys(inputs).map((name) => [name, ['STRING', {}]])) } },
  ]);
  const DiffusersLoader = { input: { required: { model_path: [folders] } } };
  return { ...Object.fromEntries(classes), DiffusersLoader };
}

/** `folders` are those that it finds by then. */
export async function startPackageNodes(folders: () => readonly string[]) {
  const comfy = createServer((_, response) => response.end(JSON.stringify(nodeCatalogue(folders()))));
  await new Promise<void>((listening) => comfy.listen(0, '127.0.0.1', listening));
  const origin = `http://127.0.0.1:${(comfy.address() as AddressInfo).port}`;
  return { origin, close: () => void comfy.close() };
}
