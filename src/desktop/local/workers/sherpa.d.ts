// What we use of packages that bring no types.

declare module 'sherpa-onnx-node' {
  interface Sound {
    samples: Float32Array
    sampleRate: number
  }

  interface Voice {
    sampleRate: number
    generateAsync(request: {
      text: string
      generationConfig: {
        referenceAudio: Float32Array
        referenceSampleRate: number
        referenceText: string
        numSteps: number
      }
    }): Promise<Sound>
  }

  interface Ear {
    createStream(): { acceptWaveform(sound: Sound): void }
    decodeAsync(stream: object): Promise<{ tokens: string[]; timestamps: number[] }>
  }

  const engine: {
    OfflineTts: { createAsync(options: object): Promise<Voice> }
    OfflineRecognizer: { createAsync(options: object): Promise<Ear> }
  }
  export default engine
}
