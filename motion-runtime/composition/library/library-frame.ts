// The frame that the components of the library stand at. Sequences give their children a frame of their own.
import { createContext, createElement, type ReactNode, useContext } from 'react';

export interface VideoConfig {
  width: number;
  height: number;
  fps: number;
  durationInFrames: number;
}

export interface LibraryFrame {
  frame: number;
  config: VideoConfig;
}

const FrameContext = createContext<LibraryFrame | undefined>(undefined);

export function useLibraryFrame(): LibraryFrame {
  const held = useContext(FrameContext);
  if (!held) throw new Error('当前帧只能在Fabrio动效场景的组件中读取。');
  return held;
}

export const atFrame = (value: LibraryFrame, children: ReactNode): ReactNode =>
  createElement(FrameContext, { value }, children);

export const useCurrentFrame = (): number => useLibraryFrame().frame;

export const useVideoConfig = (): VideoConfig => useLibraryFrame().config;
