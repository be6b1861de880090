// What runs the clips of this window is made by the first run that needs it.

export interface ExecutionManagerHolder<Manager> {
  /** Nothing while none exists. */
  peek(): Manager | undefined;
  get(configure: (manager: Manager) => void | Promise<void>): Promise<Manager>;
}

export function createExecutionManagerHolder<Manager extends object>(
  create: () => Promise<Manager>,
): ExecutionManagerHolder<Manager> {
  let held: Manager | undefined;
  let creating: Promise<Manager> | undefined;
  return Object.freeze<ExecutionManagerHolder<Manager>>({
    peek: () => held,
    async get(configure) {
      creating ??= create().then(
        (manager) => (held = manager),
        (error) => {
          creating = undefined;
          throw error;
        },
      );
      const manager = await creating;
      await configure(manager);
      return manager;
    },
  });
}
