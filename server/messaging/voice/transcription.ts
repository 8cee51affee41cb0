import { Speech, type SpeechApi } from '../../../api/messaging/chat-tools'
import { countAttempt } from '../../base/attempts'
import { Beside, type Endpoints } from '../../base/endpoints'
import { recogniseSpeech } from '../../outside/speech'

export const transcription: Endpoints<SpeechApi> = {
  'POST /asr': {
    // The assistant, which every member has, takes dictation here too.
    right: 'member',
    body: Speech,
    // Some ten minutes of speech.
    limit: 26_000_000,
    async steps({ change, session }, body) {
      await countAttempt(change, `speech of ${session.user}`, { most: 120, minutes: 60 })
      return new Beside<'POST /asr'>({ text: await recogniseSpeech(Buffer.from(body.audio, 'base64')) })
    },
  },
}
