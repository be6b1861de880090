// What a chosen model product was compiled to.
import type { CompiledComfyProduct } from '../../../config/contracts/comfy/compiler/compile-product.ts';
import type { ProductExecution } from '../../../config/contracts/comfy/product-execution.ts';
import type { ProvenSnapshot } from '../../../config/contracts/models/parameter-proofs.ts';

export type ProductExecutionSnapshot = ProvenSnapshot &
  ProductExecution & { readonly nodeKind: string; readonly operation: string };

export interface CompiledExecution extends CompiledComfyProduct {
  readonly executionSnapshot: ProductExecutionSnapshot;
  readonly executionDigest: string;
  readonly runtimeVerified: false;
  /** What ComfyUI must have; the file of a LoRA that fell out isn't among them. */
  readonly modelFiles: readonly string[];
}

export interface Compilation {
  readonly compiled: CompiledExecution;
  /** The same with a seed drawn wherever a random one was asked for. */
  withSeeds(): CompiledExecution;
}
