/*
 * Renders packed compositions through a test host, with a local package registry behind it, and
 * judges the films by their metadata and by the colour of a pixel at a given time. The before hook
 * builds the page script and the runtime once and opens one host and one registry for all tests,
 * so imports, published packages and counted requests add up from test to test. The first test
 * reads the first import and expects exactly one request, so it has to stay first. Later ones read
 * the last import or compare with a count that they took themselves.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { Agent } from 'undici';
import type { ProControlsResult } from '../../../config/contracts/motion/pro-controls.ts';
import { buildModule, buildScript } from '../../../scripts/build-bridge.ts';
import { LOOPBACK_CERTIFICATE } from '../../../stand-ins/https/loopback.ts';
import { sharedModules } from './shared-modules.ts';
import { colourAt, openTestMotionHost, packMotion, reaching, textBytes } from './test-motion-host.ts';
import { installedPackages, openTestRegistry, packageOf } from './test-package-registry.ts';

/**
 * The registry answers over https with the loopback certificate. Only requests through this agent
 * accept it as an authority, so the rest of the process keeps its usual ones.
 */
const dispatcher = new Agent({ connect: { ca: readFileSync(LOOPBACK_CERTIFICATE) } });
let host: ReturnType<typeof openTestMotionHost>;
let registry: Awaited<ReturnType<typeof openTestRegistry>>;
before(async () => {
  const script = await buildScript('motion-runtime/page/motion-page.ts');
  const runtime = await buildModule('motion-runtime/composition/runtime.ts');
  registry = await openTestRegistry();
  host = openTestMotionHost({
    pageScript: () => script,
    compositionRuntime: () => runtime,
    closing: new AbortController().signal,
    registry: registry.address,
    fetch: (url, init) => fetch(url, { ...init, dispatcher } as RequestInit),
  });
});
after(async () => {
  host.close();
  registry.close();
  await dispatcher.close();
});

const settings = { version: 3, runtimeVersion: 1, projectType: 'pro', entry: 'src/main.tsx' };
/**
 * Puts the source at src/main.tsx, the entry that the settings name, and everything below work/.
 * Strings go in as they are, other values as JSON, and a path in more that repeats a default
 * member replaces it.
 */
function pack(source: string, more: Record<string, unknown> = {}): Uint8Array {
  const members = { 'zv.json': settings, 'src/main.tsx': source, ...more };
  const bytes = Object.entries(members).map(([path, content]) => [
    `work/${path}`,
    textBytes(typeof content === 'string' ? content : JSON.stringify(content)),
  ]);
  return packMotion(Object.fromEntries(bytes), 'pro');
}
/**
 * The default export for a test source. It lasts one second, so the times 0.2 and 0.8 used below
 * fall on either side of the change at 0.5.
 */
const composition = (component: string) => `
  export default defineComposition({ width: 320, height: 180, fps: 10, duration: 1, component: ${component} });`;

test('a composition says how large its film is, and packages draw with its React, later without a network', async () => {
  // The package imports react but neither brings nor locks it. A hook works only in the copy of
  // React that renders it, so a red picture shows that package and composition share one.
  const tint = await packageOf('tint', '1.0.0', {
    'index.js': `
      import { createElement, useState } from 'react';
      export const Tint = ({ at }) => {
        const [red] = useState('rgb(255 0 0)');
        return createElement('div', { style: { position: 'absolute', inset: 0, background: at < 0.5 ? red : 'rgb(0 0 255)' } });
      };`,
  });
  registry.publish(tint);
  const dependencies = { tint: '^1.0.0' };
  const { version, integrity } = tint;
  // The range ^1.0.0 stands in package.json and in the root entry of the lock, while
  // node_modules/tint carries the exact version and the integrity of the published archive.
  const archive = pack(
    `import { defineComponent, defineComposition, useTime } from '@zolvar/sdk';
     import { Tint } from 'tint';
     const Root = defineComponent({ id: 'root', component: () => <Tint at={useTime() as number} /> });
     ${composition('Root')}`,
    {
      'package.json': { dependencies },
      'package-lock.json': {
        lockfileVersion: 3,
        packages: { '': { dependencies }, 'node_modules/tint': { version, integrity } },
      },
    },
  );
  await host.render({ archive });
  const { path, items } = host.imports[0]!;
  assert.partialDeepStrictEqual(items[0], { metadata: { width: 320, height: 180, duration: 1 } });
  const [early, late] = [colourAt(path, 0.2), colourAt(path, 0.8)];
  // Red has to be strong and blue weak at 0.2, and the reverse at 0.8. The bounds 200 and 60 leave
  // room for what video encoding does to pure colours.
  assert.ok(early[0]! > 200 && early[2]! < 60 && late[2]! > 200 && late[0]! < 60, `${early} ${late}`);

  // With its answers cleared the registry can deliver nothing, so the second render must find the
  // archive kept from the first. The count of one shows that it did not even ask.
  registry.answers.clear();
  assert.ok((await host.render({ archive, preview: true })).previewBytes);
  assert.equal(registry.asked.length, 1);
});

test('controls are answered without a film, and what Fabrio doesn’t have is named', async () => {
  const archive = pack(`
    import { ControlPanel, defineComponent, defineComposition, field } from '@zolvar/sdk';
    const Root = defineComponent({
      id: 'root',
      parameters: { title: field.text({ default: 'Before', label: 'Title' }) },
      component: ({ title }) => <h1>{title}<ControlPanel label="Card" /></h1>,
    });
    ${composition('Root')}`);
  // A render that carries a control gives its answer in controls instead of a film. The cast
  // checks nothing; the assertions below do.
  const ask = async (control: object) =>
    (await host.render({ archive, control })).controls as ProControlsResult;
  const { panels } = await ask({ type: 'inspect' });
  const [panel] = panels;
  assert.partialDeepStrictEqual(panel, {
    label: 'Card',
    children: [{ type: 'field', field: { label: 'Title', value: 'Before' } }],
  });
  // A change names the panel by the id that inspect returned and the field by its index, so
  // inspect has to come first. Field 0 is the title, the one field that the panel lists.
  const { document } = await ask({ type: 'change', control: panel!.id, field: 0, value: 'After', time: 0.5 });
  // The keys of instances are not known to the test, so it takes the first value.
  const [instance] = Object.values(document!.instances);
  assert.partialDeepStrictEqual(instance, { values: { title: 'After' }, tracks: {} });
  // This source has no default export either. That the error is about the specifier shows that
  // imports are looked up before the composition is read.
  const missing = pack("import '@zolvar/sdk/timeline';");
  await assert.rejects(host.render({ archive: missing, preview: true }), {
    code: 'motion_sdk_missing',
    values: { specifier: '@zolvar/sdk/timeline' },
  });
});

test('the parts of the interface that stored projects import are there by their names', async () => {
  // A missing name fails the render either when the modules are linked or at
  // all.includes(undefined). Comparing React.useState with useState catches a default export that
  // comes from another copy of React.
  const archive = pack(`
    import * as sdk from '@zolvar/sdk';
    import { sequenceItemProgress, validateSequenceTiming } from '@zolvar/sdk/sequence';
    import { defineFont } from '@zolvar/sdk/fonts';
    import { cubicBezier, evaluateEasing, isParameterEasing, NAMED_EASINGS } from '@zolvar/sdk/easing';
    import { createEffect } from '@zolvar/sdk/effects';
    import { EffectStack } from '@zolvar/sdk/effect-stack';
    import { ControlGroup, ControlPanel } from '@zolvar/sdk/control-panel';
    import { geometryStyle, isGeometryValue, resizeGeometry } from '@zolvar/sdk/geometry';
    import { changeGeometryAnchor, convertGeometryUnit, geometryPointAtFraction, geometryValue } from '@zolvar/sdk/geometry';
    import { isAnimationLoop, mapAnimationTime } from '@zolvar/sdk/loop';
    import { evaluateTimeRemap, evaluateTimeRemapSegment } from '@zolvar/sdk/time-remap';
    import { basicSizeParameters, basicSizeValue } from '@zolvar/sdk/basic-properties';
    import { basicTransformParameters, basicTransformValue } from '@zolvar/sdk/basic-properties';
    import React, { createElement, useState } from 'react';
    import { jsx } from 'react/jsx-runtime';
    import { flushSync } from 'react-dom';
    import { createRoot } from 'react-dom/client';
    import { AbsoluteFill, Easing, Freeze, interpolate, interpolateColors, random } from 'remotion';
    import { Sequence, Series, spring, useCurrentFrame, useVideoConfig } from 'remotion';
    const all = [
      sequenceItemProgress, validateSequenceTiming, defineFont, cubicBezier, evaluateEasing, isParameterEasing,
      NAMED_EASINGS, createEffect, EffectStack, ControlGroup, ControlPanel, geometryStyle, isGeometryValue,
      resizeGeometry, changeGeometryAnchor, convertGeometryUnit, geometryPointAtFraction, geometryValue,
      isAnimationLoop, mapAnimationTime, evaluateTimeRemap, evaluateTimeRemapSegment, basicSizeParameters,
      basicSizeValue, basicTransformParameters, basicTransformValue, createElement, useState, jsx, flushSync,
      createRoot, AbsoluteFill, Easing, Freeze, interpolate, interpolateColors, random, Sequence, Series, spring,
      useCurrentFrame, useVideoConfig,
    ];
    if (all.includes(undefined) || React.useState !== useState) throw new Error('missing');
    const { defineComposition } = sdk;
    ${composition('() => <p>{useCurrentFrame()}</p>')}`);
  assert.ok((await host.render({ archive, preview: true })).previewBytes);
});

test('its page is a secure one, and leads nowhere', async () => {
  // Earlier tests have already connected to fetch packages, so only the difference counts.
  // Connections are compared rather than requests, so a socket that opens and sends nothing would
  // show too.
  const before = registry.connections();
  const archive = pack(`
    import { defineComponent, defineComposition } from '@zolvar/sdk';
    ${reaching(registry.address.slice(0, -1))}
    const background = isSecureContext && 'ImageDecoder' in window ? '#00ff00' : '#ff0000';
    const Root = defineComponent({ id: 'root', component: () => <div style={{ height: 180, background }} /> });
    ${composition('Root')}`);
  await host.render({ archive });
  const [red, green] = colourAt(host.imports.at(-1)!.path, 0.5);
  // The script paints green only if the context is secure and ImageDecoder exists, which browsers
  // offer in secure contexts alone. Either one missing gives red.
  assert.ok(green! > 200 && red! < 60);
  assert.equal(registry.connections(), before);
});

test('a 3D scene is drawn with the packages that its project locks', async () => {
  const names = ['three', '@react-three/fiber'];
  const shared = sharedModules();
  // Names that the shared modules already hold are marked for installedPackages. Object.hasOwn
  // keeps a package called like a member of every object, such as constructor, from counting as
  // shared.
  const { published, packages } = await installedPackages(names, (name) => Object.hasOwn(shared, name));
  registry.publish(...published);
  // The range * admits any version, so the entries of the lock alone decide which one is used.
  const dependencies = Object.fromEntries(names.map((name) => [name, '*']));
  // The cube stands in the middle until 0.5 and then moves 100 units aside, out of the picture.
  // Its basic material needs no light, so its red does not depend on the scene.
  const archive = pack(
    `import { defineComponent, defineComposition, useTime } from '@zolvar/sdk';
    import { ThreeCanvas } from '@zolvar/sdk/three';
    const Cube = () => (
      <mesh position={[useTime() < 0.5 ? 0 : 100, 0, 0]}>
        <boxGeometry args={[2, 2, 2]} />
        <meshBasicMaterial color="#ff0000" />
      </mesh>
    );
    const Root = defineComponent({ id: 'root', component: () => <ThreeCanvas flat><Cube /></ThreeCanvas> });
    ${composition('Root')}`,
    {
      'package.json': { dependencies },
      'package-lock.json': { lockfileVersion: 3, packages: { '': { dependencies }, ...packages } },
    },
  );
  await host.render({ archive });
  const { path } = host.imports.at(-1)!;
  const [early, late] = [colourAt(path, 0.2), colourAt(path, 0.8)];
  // Red early and gone late shows that the scene is drawn anew for its time, not just once when it
  // is mounted.
  assert.ok(early[0]! > 200 && late[0]! < 60, `${early} ${late}`);
});
