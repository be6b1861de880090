// The host's way to the projects' repository, under the name by which the host knows it.
export * from '../../local-backend/repositories/manager/worker-manager.ts';
