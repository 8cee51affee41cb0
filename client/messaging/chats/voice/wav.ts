const RATE = 16_000

/** A recording as a WAV file of 16 kHz, one channel and 16 bits. Fails when it can't be decoded. */
export async function blobToWav(audio: Blob) {
  // A context decodes into its own sample rate.
  const decoded = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(await audio.arrayBuffer())
  const mixer = new OfflineAudioContext(1, Math.max(1, Math.round(decoded.duration * RATE)), RATE)
  const source = new AudioBufferSourceNode(mixer, { buffer: decoded })
  source.connect(mixer.destination)
  source.start()
  return wavOf((await mixer.startRendering()).getChannelData(0))
}

export function wavOf(samples: Float32Array) {
  const length = samples.length * 2
  const bytes = new Uint8Array(44 + length)
  const file = new DataView(bytes.buffer)
  const text = (at: number, letters: string) => bytes.set(new TextEncoder().encode(letters), at)
  text(0, 'RIFF')
  file.setUint32(4, 36 + length, true)
  text(8, 'WAVEfmt ')
  file.setUint32(16, 16, true) // The length of the format block.
  file.setUint16(20, 1, true) // PCM
  file.setUint16(22, 1, true) // Channels
  file.setUint32(24, RATE, true)
  file.setUint32(28, RATE * 2, true) // Bytes a second
  file.setUint16(32, 2, true) // Bytes a frame
  file.setUint16(34, 16, true) // Bits a sample
  text(36, 'data')
  file.setUint32(40, length, true)
  for (const [at, sample] of samples.entries()) {
    const limited = Math.max(-1, Math.min(1, sample))
    file.setInt16(44 + at * 2, limited * (limited < 0 ? 32_768 : 32_767), true)
  }
  return new Blob([bytes], { type: 'audio/wav' })
}
