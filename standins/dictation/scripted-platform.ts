import type {Permission, SpeechPlatform} from "#native/dictation/speech-platform.ts";

const BUFFER_INTERVAL_MS = 20;

export interface SpeechScript {
  /** What the user says. Each audio buffer adds one word. */
  readonly speech?: string;
  /** What the recognizer reports when the audio ends. Default: "final". */
  readonly ending?: "final" | "error" | "nothing";
  readonly lacks?: "on-device support" | "usage descriptions" | "microphone" | "working microphone";
  /** Denied in the system settings. */
  readonly denied?: Permission;
  /** Refused at its prompt. */
  readonly refused?: Permission;
}

export type SpeechEvent = "prompt" | "microphone on" | "word" | "microphone off";

/** A recognizer, microphone and permission prompts that follow a script. It only supports English. */
export function createScriptedPlatform(
  {speech = "", ending = "final", lacks, denied, refused}: SpeechScript,
  onEvent: (event: SpeechEvent) => void,
): SpeechPlatform {
  const words = speech.match(/\S+/g) ?? [];
  let heard = 0;
  let audioTimer: NodeJS.Timeout | undefined;
  const result = (isFinal: boolean) => ({result: {text: words.slice(0, heard).join(" "), isFinal}});

  return {
    preferredLanguage: "en-US",
    hasUsageDescriptions: lacks !== "usage descriptions",
    isDenied: permission => permission === denied,

    async request(permission) {
      onEvent("prompt");
      return permission !== refused;
    },

    recognizerFor(locale) {
      if (!locale.startsWith("en")) return undefined;
      return {
        supportsOnDevice: lacks !== "on-device support",
        recognize: onUpdate => ({
          append() {
            if (heard === words.length) return;
            heard += 1;
            onUpdate(result(false));
            onEvent("word");
          },
          endAudio() {
            if (ending !== "nothing") onUpdate(ending === "final" ? result(true) : {failed: true});
          },
          // Like a real task, it reports its own cancellation as an error.
          cancel: () => onUpdate({failed: true}),
        }),
      };
    },

    defaultMicrophone: () => ({
      sampleRate: 48_000,
      channelCount: lacks === "microphone" ? 0 : 1,
      start(frames, onAudio) {
        if (lacks === "working microphone") throw new Error("The device is busy.");
        onEvent("microphone on");
        audioTimer = setInterval(onAudio, BUFFER_INTERVAL_MS, new Float32Array(frames));
      },
      stop() {
        clearInterval(audioTimer);
        if (audioTimer) onEvent("microphone off");
      },
    }),
  };
}
