/** What calls and voice rooms share: a connection to one other device. */
import type { Candidate, Description, IceServer } from '../../../api/meetings/calls'
import { apiGet, settled } from '../../shell/requests/rest'

/** Without an answer there are none, and devices in one network still reach each other. */
export async function iceServers() {
  return (await settled(apiGet('/call/ice', AbortSignal.timeout(4000)))).data ?? []
}

interface Ends {
  describe(sdp: Description): void
  propose(cand: Candidate): void
  /** A track has arrived, or the connection's state has changed. */
  changed(): void
}

export class Peer {
  private readonly connection: RTCPeerConnection
  private readonly speaker = new Audio()
  /** What the other side sends, from its first track on. */
  remote?: MediaStream

  constructor(
    servers: IceServer[],
    local: MediaStream,
    private readonly ends: Ends,
  ) {
    const connection = (this.connection = new RTCPeerConnection({ iceServers: servers }))
    for (const track of local.getTracks()) connection.addTrack(track, local)
    connection.addEventListener(
      'icecandidate',
      ({ candidate }) => candidate && ends.propose(candidate.toJSON()),
    )
    connection.addEventListener('connectionstatechange', ends.changed)
    connection.addEventListener('track', ({ track, streams }) => {
      this.remote = streams[0]
      if (track.kind === 'audio') this.play(track)
      ends.changed()
    })
  }

  get state() {
    return this.connection.connectionState
  }

  async offer() {
    await this.describe(await this.connection.createOffer())
  }

  /** Applies the other side's description or candidate, and answers an offer. What doesn't fit is dropped. */
  async take(signal: { sdp: Description } | { cand: Candidate }) {
    const { connection } = this
    try {
      // The connection works these off in the order of the calls, so a candidate waits for its description.
      if ('cand' in signal) return await connection.addIceCandidate(signal.cand)
      await connection.setRemoteDescription(signal.sdp)
      if (signal.sdp.type === 'offer') await this.describe(await connection.createAnswer())
    } catch {
      // The user sees that the connection doesn't come about, and hangs up.
    }
  }

  async sendVideo(track: MediaStreamTrack) {
    for (const sender of this.connection.getSenders())
      if (sender.track?.kind === 'video') await sender.replaceTrack(track)
  }

  close() {
    this.connection.close()
    this.speaker.srcObject = null
    this.speaker.remove()
  }

  private async describe(description: RTCSessionDescriptionInit) {
    await this.connection.setLocalDescription(description)
    this.ends.describe({ type: description.type, sdp: description.sdp } as Description)
  }

  private play(track: MediaStreamTrack) {
    Object.assign(this.speaker, { autoplay: true, hidden: true, srcObject: new MediaStream([track]) })
    document.body.append(this.speaker)
  }
}
