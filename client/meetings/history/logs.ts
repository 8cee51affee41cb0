/** The user's ended calls and streams on this device, newest first. */
import { ymdHM } from '../../kit/dates'
import { keep } from '../../shell/storage/lists'

export type Mode = 'voice' | 'video'

export interface CallRecord {
  /** A meeting's record names no chat. */
  chatId: string
  name: string
  mode: Mode
  /** Seconds of talk. */
  dur: number
  group: boolean
  /** When it ended. */
  at: string
  /** It was never connected. */
  miss?: true
  /** A call with a colleague: the back end keeps its record, and this is the colleague's user id. */
  peer?: number
  id?: number
}

export interface LiveRecord {
  id: string
  title: string
  dur: number
  /** The audience at the end. */
  viewers?: number
  /** How many lines ran over the picture. */
  danmu?: number
  /** When it ended. */
  at: string
  stats?: { likes: number; mic: number; share: number; peak: number }
  /** The last lines, each with its second. */
  dlog?: { t: number; m: string }[]
  /** Mic links, with the viewer's name, and shares. */
  evlog?: { t: number; k: 'mic' | 'share'; n?: string }[]
}

export const CALL_LOG = keep<CallRecord>('ly_calllog_v1', { key: null, cap: 100, personal: true })
export const LIVE_LOG = keep<LiveRecord>('ly_livelog_v1', { key: 'id', cap: 50, personal: true })

export function logCall({ chatId, name, mode, dur, group }: Omit<CallRecord, 'at'>, missed = false) {
  CALL_LOG.unshift({ chatId, name, mode, dur, group, at: ymdHM(), ...(missed && { miss: true }) })
  CALL_LOG.save()
}

/** What a stream adds up to; `rate` is its lines a minute. */
export function figuresOf({ title, dur, viewers = 0, danmu = 0, stats }: LiveRecord) {
  const { likes = 0, mic = 0, share = 0, peak = 0 } = stats ?? {}
  const rate = dur ? Math.round((danmu * 60) / dur) : 0
  return { title: title || '未命名直播', viewers, danmu, likes, mic, share, peak, rate }
}
