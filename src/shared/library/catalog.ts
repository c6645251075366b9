// What ships with the application: its voices, music, sounds and presenters. Each file is named with its digest.

export interface ShippedFile {
  file: string
  bytes: number
  sha256: string
}

/**
 * A built-in voice. With `referenceFile` the speech service imitates that recording, without it the service knows the
 * voice by its id. Both paths are relative to the folder of the voices.
 */
export interface CatalogVoice {
  id: string
  name: string
  /** Listed before the others. */
  referencePreset?: boolean
  referenceFile?: string
  referenceText?: string // what is said in it
  referenceSha256?: string
  previewFile?: string
  previewSha256?: string
  /** The voice's own manner, used when nothing else is asked for. */
  emotion?: string
}

export interface CatalogMusic {
  id: string
  name: string
  bytes: number
  sha256: string
  duration: number // seconds
  tags: string[]
}

export interface Catalog {
  voices: CatalogVoice[]
  music: CatalogMusic[]
}

/** The recordings of the voices that the service knows by their id. */
export interface VoiceReferences {
  voices: (ShippedFile & { id: string; text: string })[]
}

export interface SoundEffectEntry extends ShippedFile {
  id: string
  sourceId: string // family and variant
  name: string
  category: string
  duration: number // seconds
  peakTime: number // seconds from the start to the loudest moment
}

export interface PresenterEntry extends ShippedFile {
  id: string // the one that importing the video gives it
  name: string
  voiceId: string
  description: string
  analysis: { status: 'succeeded'; clothing: string; scene: string; suitableContent: string[] }
  detection?: FaceDetection
}

export interface PresenterManifest {
  version: number
  characters: PresenterEntry[]
}

/** In how many of the samples of a video one face was found. */
export interface FaceDetection {
  method: string
  samples: number
  hits: number
  confidence: number
  verifiedAt: number // ms
}
