import {type DictationHelperLine, MAX_DICTATION_MS} from "#shared/dictation-protocol.ts";
import type {Microphone, Recognition, RecognitionUpdate, SpeechPlatform} from "./speech-platform.ts";

const FINAL_RESULT_TIMEOUT_MS = 3000;
const MAX_GRAPHEMES = 16_000;
const FRAMES_PER_BUFFER = 1024;

const FAILURES = {
  noUsageDescriptions: "The dictation helper is missing its macOS permission descriptions. Update Lumora.",
  speech: "Speech recognition permission was not granted. Allow Lumora in Privacy & Security settings.",
  microphone: "Microphone permission was not granted. Allow Lumora in Privacy & Security settings.",
  notOnDevice: "On-device speech recognition is unavailable. No audio was sent to a server.",
  noMicrophone: "No usable microphone was found.",
  microphoneStart: "The microphone could not start. Check its connection and macOS permissions.",
  recognition:
    "On-device dictation could not recognize speech. Check your microphone and macOS Dictation language settings, then try again.",
};

/** Returns null if dictation is available. Never prompts or touches the microphone. */
export function unavailableReason(platform: SpeechPlatform, locale: string): string | null {
  const recognizer = platform.recognizerFor(locale);
  if (!recognizer) return `Speech recognition is unavailable for ${locale}.`;
  if (!recognizer.supportsOnDevice)
    return `On-device dictation is unavailable for ${locale}. Enable this language in macOS Dictation settings, then try again.`;
  if (platform.isDenied("speech"))
    return "Allow Lumora in System Settings → Privacy & Security → Speech Recognition.";
  if (platform.isDenied("microphone"))
    return "Allow Lumora in System Settings → Privacy & Security → Microphone.";
  return null;
}

function truncate(text: string): string {
  if (text.length <= MAX_GRAPHEMES) return text;
  let count = 0;
  for (const {index} of new Intl.Segmenter().segment(text))
    if (count++ === MAX_GRAPHEMES) return text.slice(0, index);
  return text;
}

export interface DictationSessionOptions {
  readonly platform: SpeechPlatform;
  readonly locale: string;
  readonly write: (line: DictationHelperLine) => void;
  readonly exit: (code: number) => void;
}

/** One dictation. It ends with exactly one final, error or cancelled line, and writes nothing after that. */
export function createDictationSession({platform, locale, write, exit}: DictationSessionOptions) {
  let phase: "running" | "stopping" | "finished" = "running";
  let text = "";
  let recognition: Recognition | undefined;
  let microphone: Microphone | undefined;
  let timer: NodeJS.Timeout | undefined;

  function stopAudio(): void {
    clearTimeout(timer);
    microphone?.stop();
    microphone = undefined;
  }

  function finish(line: DictationHelperLine): void {
    if (phase === "finished") return;
    phase = "finished";
    stopAudio();
    recognition?.cancel();
    recognition = undefined;
    write(line);
    exit(line.type === "error" ? 1 : 0);
  }

  const complete = () => finish({type: "final", text});
  const fail = (message: string) => finish({type: "error", message});

  function onUpdate({result, failed}: RecognitionUpdate): void {
    if (phase === "finished") return;
    if (result) {
      text = truncate(result.text);
      if (result.isFinal) complete();
      else write({type: "interim", text});
    }
    if (!failed) return;
    // Recognizers often report the end of the audio as an error.
    if (phase === "stopping" && text !== "") complete();
    else fail(FAILURES.recognition);
  }

  /** Returns the reason if listening could not start. */
  function listen(): string | undefined {
    const recognizer = platform.recognizerFor(locale);
    if (!recognizer?.supportsOnDevice) return FAILURES.notOnDevice;
    recognition = recognizer.recognize(onUpdate);

    const input = platform.defaultMicrophone();
    if (!input || input.sampleRate <= 0 || input.channelCount <= 0) return FAILURES.noMicrophone;
    microphone = input;
    try {
      input.start(FRAMES_PER_BUFFER, samples => recognition?.append(samples));
    } catch {
      return FAILURES.microphoneStart;
    }
    write({type: "state", state: "listening"});
    timer = setTimeout(stop, MAX_DICTATION_MS);
    return undefined;
  }

  function stop(): void {
    if (phase !== "running") return;
    phase = "stopping";
    stopAudio();
    if (!recognition) {
      complete();
      return;
    }
    write({type: "state", state: "stopping"});
    timer = setTimeout(complete, FINAL_RESULT_TIMEOUT_MS);
    recognition.endAudio();
  }

  return {
    async start(): Promise<void> {
      const reason = unavailableReason(platform, locale);
      if (reason) return fail(reason);
      if (!platform.hasUsageDescriptions) return fail(FAILURES.noUsageDescriptions);
      write({type: "state", state: "starting"});
      for (const permission of ["speech", "microphone"] as const) {
        const granted = await platform.request(permission);
        if (phase !== "running") return;
        if (!granted) return fail(FAILURES[permission]);
      }
      const failure = listen();
      if (failure) fail(failure);
    },
    stop,
    cancel: () => finish({type: "state", state: "cancelled"}),
  };
}
