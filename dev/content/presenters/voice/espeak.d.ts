declare module '@echogarden/espeak-ng-emscripten' {
  /** What the synthesiser reached; times in ms, places in the text from 1. */
  export type SpeechEvent =
    | { type: 'word'; audio_position: number; text_position: number }
    | { type: 'phoneme'; audio_position: number; id: string }
    | { type: 'sentence' | 'mark' | 'play' | 'end' | 'msg_terminated'; audio_position: number }

  export interface Synthesiser {
    set_voice(name: string): void
    set_rate(wordsPerMinute: number): void
    set_pitch(value: number): void
    set_range(value: number): void
    set_volume(value: number): void
    synthesize(text: string, heard: (samples: ArrayBuffer, events: SpeechEvent[]) => boolean): void
  }

  export default function load(): Promise<{
    FS: { writeFile(path: string, text: string): void }
    eSpeakNGWorker: new () => Synthesiser
  }>
}
