/*
 * Ties one recorder to the life of a component and gives its state and controls as one object.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { createVoiceRecorder, type RecorderState, type VoiceRecorder } from '../../voices/voice-recorder.ts';

/** A recorder that leaves the microphone with its view. */
export function useVoiceRecorder(): RecorderState & Pick<VoiceRecorder, 'start' | 'stop' | 'cancel'> {
  const [recorder] = useState(createVoiceRecorder);
  const state = useSyncExternalStore(recorder.subscribe, recorder.read);
  // The cancel function itself is the cleanup, so unmounting ends a recording that is still
  // running.
  useEffect(() => recorder.cancel, [recorder]);
  const { start, stop, cancel } = recorder;
  return { ...state, start, stop, cancel };
}
