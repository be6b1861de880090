// Reads a mode's workflow for the assessment of its product: with the files that a run would load, and without running.
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { resolveModelProductLoras } from '../../../config/contracts/models/lora-choices.ts';
import { modelProductTemplateArtifactDependencies } from '../../../config/contracts/models/template-binding.ts';
import type { ProductTemplateReader } from '../products/runtime-assessment.ts';
import {
  projectConfigurationFitTemplate,
  readModelProductTemplate,
  type TemplateSources,
} from './product-template.ts';
import { resolveArtifact } from './resolve-artifact.ts';

/**
 * Keeps the sources and returns a reader that loads the mode's template, finds the roles whose
 * files a fit recipe compares, and projects the template with those file names filled in.
 */
export function createProductTemplateReader(sources: TemplateSources): ProductTemplateReader {
  return async ({ configuration, product, execution, mode, parameters, loraIds, models }) => {
    const template = await readModelProductTemplate({
      ...sources,
      execution,
      plan: { modeId: mode.id, parameters },
    });
    const choices = loraIds.map((id) => ({ id }));
    // The execution profile handed in must have a runtimePolicy.
    const policy = execution.runtimePolicy!;
    // Expectations of all recipes are pooled, so a role counts as soon as one recipe looks at its
    // node class and parameter.
    const watched = (policy.configurationFit?.recipes ?? []).flatMap(({ expectations }) => expectations);
    const isWatched = (target: { class_type?: unknown; parameter?: unknown }) =>
      watched.some((each) => each.classType === target.class_type && each.parameter === target.parameter);
    const roles = listOf(template.binding.artifactBindings)
      .map(objectOf)
      .filter(isWatched)
      .map(({ role }) => textOf(role));
    const declared = [
      { role: 'primary', artifactId: product.primaryArtifactId },
      ...product.dependencies,
      ...modelProductTemplateArtifactDependencies(template.binding),
    ];
    // Gives names only for a role that is declared exactly once. With two `vae` entries it can't
    // tell which one a run would load, so the answer is undefined.
    const filesOf = (role: string): string[] | undefined => {
      const [only, ...others] = declared.filter((each) => each.role === role);
      const artifact = configuration.artifacts.find(({ id }) => id === only?.artifactId);
      if (!artifact || others.length > 0) return undefined;
      try {
        return resolveArtifact(artifact, models).files.map(({ runtimeName }) => runtimeName);
      } catch {
        // A weight that isn't here has no name to compare.
        return undefined;
      }
    };
    // A role without names is left out rather than given an empty list; repeated roles are looked
    // up once.
    const files = [...new Set(roles)].flatMap((role): [string, string[]][] => {
      const found = filesOf(role);
      return found ? [[role, found]] : [];
    });
    return projectConfigurationFitTemplate(template, {
      mode,
      capability: product.capabilityProfile,
      policy,
      selectedLoras: resolveModelProductLoras(configuration, product, execution, choices),
      artifactFilesByRole: Object.fromEntries(files),
    });
  };
}
