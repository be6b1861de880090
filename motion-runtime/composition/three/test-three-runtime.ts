// For tests: the runtime beside the packages that a project with 3D scenes brings along, all on one React.
export * as fiber from '@react-three/fiber';
export * as three from 'three';
export * from '../runtime.ts';
