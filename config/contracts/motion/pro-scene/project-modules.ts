// Reads the scripts of a project without running them: where a name that one of them uses was declared.
import { type ParseResult, parse } from '@babel/parser';
import type * as Syntax from '@babel/types';
import { type Failure, type FailureValue, failure, finding } from '../../failure.ts';
import { MOTION_SDK } from '../composition-runtime.ts';
import type { MotionFiles } from '../motion-archive.ts';
import { resolveMotionMember } from '../motion-program.ts';

export interface ProjectModule {
  path: string;
  imports: Map<string, { source: string; name: string }>;
  bindings: Map<string, Syntax.Node>;
  exports: Map<string, Syntax.Node>;
}

/** A part of a script, and the names that hold there. */
export interface Place<Node extends Syntax.Node = Syntax.Node> {
  module: ProjectModule;
  node: Node;
}

export interface ProjectModules {
  read(path: string): ProjectModule;
  /** What a name stands for, in whichever module that is written. */
  resolve(place: Place): Place;
}

/** What can't become a layer, named for people: a name of the script, or a kind of its parts. */
export const beyondLayers = (detail: FailureValue): Error & Failure =>
  failure('motion_beyond_layers', { detail });
/** The same, where there are words for it. */
export const beyondLayersAs = (code: string, values: Record<string, string> = {}): Error & Failure =>
  beyondLayers(finding(code, values));

export function openProjectModules(files: MotionFiles): ProjectModules {
  const modules = new Map<string, ProjectModule>();

  function read(path: string): ProjectModule {
    const known = modules.get(path);
    if (known) return known;
    const text = new TextDecoder().decode(files.get(path));
    const module = described(path, parse(text, { sourceType: 'module', plugins: ['typescript', 'jsx'] }));
    modules.set(path, module);
    return module;
  }

  function resolved({ module, node }: Place, met: readonly string[]): Place {
    if (node.type !== 'Identifier') return { module, node };
    const { name } = node;
    const key = `${module.path} ${name}`;
    if (met.includes(key)) throw beyondLayersAs('motion_part_circular_name', { name });
    const binding = module.bindings.get(name);
    if (binding) return resolved({ module, node: binding }, [...met, key]);
    const imported = module.imports.get(name);
    if (!imported?.source.startsWith('.')) throw beyondLayers(name);
    const target = read(resolveMotionMember(module.path, imported.source, files));
    const exported = target.exports.get(imported.name);
    if (!exported) throw beyondLayers(name);
    return resolved({ module: target, node: exported }, [...met, key]);
  }

  return { read, resolve: (place) => resolved(place, []) };
}

function described(path: string, { program }: ParseResult<Syntax.File>): ProjectModule {
  const module: ProjectModule = { path, imports: new Map(), bindings: new Map(), exports: new Map() };
  const { imports, bindings, exports } = module;
  const declare = (declaration: Syntax.Node, also?: ProjectModule['exports']) => {
    if (declaration.type !== 'VariableDeclaration') return;
    for (const { id, init } of declaration.declarations) {
      if (id.type !== 'Identifier' || !init) continue;
      bindings.set(id.name, init);
      also?.set(id.name, init);
    }
  };
  for (const statement of program.body) {
    if (statement.type === 'ImportDeclaration') {
      for (const specifier of statement.specifiers) {
        const name = specifier.type === 'ImportSpecifier' ? nameOf(specifier.imported) : 'default';
        imports.set(specifier.local.name, { source: statement.source.value, name });
      }
    } else if (statement.type === 'ExportDefaultDeclaration') exports.set('default', statement.declaration);
    else if (statement.type === 'ExportNamedDeclaration') {
      if (statement.declaration) declare(statement.declaration, exports);
      for (const specifier of statement.source ? [] : statement.specifiers) {
        if (specifier.type === 'ExportSpecifier') exports.set(nameOf(specifier.exported), specifier.local);
      }
    } else declare(statement);
  }
  return module;
}

/** The name of a member or a property that is written as a name or a text. */
export const nameOf = (node: Syntax.Node): string => {
  if (node.type === 'Identifier') return node.name;
  if (node.type === 'StringLiteral' || node.type === 'NumericLiteral') return String(node.value);
  return node.type;
};

/** The name under which Fabrio supplies what is used here. */
export function sdkName({ module, node }: Place): string | undefined {
  const imported = node.type === 'Identifier' ? module.imports.get(node.name) : undefined;
  return imported?.source === MOTION_SDK ? imported.name : undefined;
}

/** `defineComponent({ … })`: the object, where the place is a call of that name. */
export function declaredObject({ module, node }: Place, name: string): Syntax.ObjectExpression {
  const [given] = node.type === 'CallExpression' ? node.arguments : [];
  const isMeant = node.type === 'CallExpression' && sdkName({ module, node: node.callee }) === name;
  if (!isMeant || given?.type !== 'ObjectExpression') throw beyondLayers(name);
  return given;
}

/** The last of that name counts. */
export const propertyOf = (
  { properties }: Syntax.ObjectExpression,
  name: string,
): Syntax.ObjectProperty | Syntax.ObjectMethod | undefined =>
  properties.findLast(
    (property) => property.type !== 'SpreadElement' && !property.computed && nameOf(property.key) === name,
  ) as Syntax.ObjectProperty | Syntax.ObjectMethod | undefined;
