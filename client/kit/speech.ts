/** The browser's own speech recogniser, as far as it is used here. */

interface Recogniser {
  start(): void
  stop(): void
  abort(): void
  addEventListener(type: string, act: (event: Heard) => unknown, options?: AddEventListenerOptions): void
}

export type Heard = Event & { results: SpeechRecognitionResultList; error: string }

/** One that listens until it is stopped, and also tells what it isn't sure of yet. Throws where the browser has none. */
export function newRecogniser(lang: string): Recogniser {
  const { SpeechRecognition, webkitSpeechRecognition } = window as unknown as Record<
    string,
    new () => Recogniser
  >
  const recogniser = new (SpeechRecognition ?? webkitSpeechRecognition)!()
  return Object.assign(recogniser, { lang, continuous: true, interimResults: true })
}

/** All that has been heard so far. */
export const transcriptOf = ({ results }: Heard) =>
  Array.from(results, (result) => result[0]?.transcript).join('')
