export type Permission = "speech" | "microphone";

export interface RecognitionUpdate {
  /**
   * The best transcription of all audio received so far. Apple's recognizer starts over after a pause, so a binding to
   * it must prepend the earlier text.
   */
  readonly result?: {readonly text: string; readonly isFinal: boolean};
  readonly failed?: boolean;
}

export interface Recognition {
  append(samples: Float32Array): void;
  /** Requests the final result. */
  endAudio(): void;
  cancel(): void;
}

export interface Recognizer {
  readonly supportsOnDevice: boolean;
  /** Must recognize on the device only, and report partial results. */
  recognize(onUpdate: (update: RecognitionUpdate) => void): Recognition;
}

export interface Microphone {
  readonly sampleRate: number;
  readonly channelCount: number;
  /** Throws if the device cannot start. */
  start(framesPerBuffer: number, onAudio: (samples: Float32Array) => void): void;
  stop(): void;
}

/**
 * The operating system's recognizer, microphone and permissions. On macOS, `Recognizer` corresponds to
 * `SFSpeechRecognizer`, `Recognition` to an `SFSpeechAudioBufferRecognitionRequest` with its task, `Microphone` to the
 * input node of `AVAudioEngine`, and the microphone permission to `AVCaptureDevice`.
 */
export interface SpeechPlatform {
  readonly preferredLanguage: string | undefined;
  /** Whether the bundle declares `NSSpeechRecognitionUsageDescription` and `NSMicrophoneUsageDescription`. */
  readonly hasUsageDescriptions: boolean;
  recognizerFor(locale: string): Recognizer | undefined;
  /** True if the permission is denied or restricted. Never prompts. */
  isDenied(permission: Permission): boolean;
  /** May prompt. Resolves to whether the permission was granted. */
  request(permission: Permission): Promise<boolean>;
  defaultMicrophone(): Microphone | undefined;
}

/** For systems without a speech binding: every status check and dictation reports that there is no recognizer. */
export const NO_SPEECH_PLATFORM: SpeechPlatform = {
  preferredLanguage: new Intl.DateTimeFormat().resolvedOptions().locale,
  hasUsageDescriptions: false,
  recognizerFor: () => undefined,
  isDenied: () => false,
  request: async () => false,
  defaultMicrophone: () => undefined,
};
