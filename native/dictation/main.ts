import {runHelper} from "./run-helper.ts";
import {NO_SPEECH_PLATFORM} from "./speech-platform.ts";

// There is no macOS implementation of `SpeechPlatform` yet. This is where it would be chosen.
await runHelper(NO_SPEECH_PLATFORM, process.argv.slice(2));
