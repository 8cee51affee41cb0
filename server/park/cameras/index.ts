import { joined } from '../../../api/joined'
import type { CamerasApi } from '../../../api/park/cameras'
import { outsideJob, pruning } from '../../base/jobs'
import type { Subsystem } from '../../base/subsystem'
import { stopStreams } from '../../outside/cameras/streams'
import { alarms, alarmsTables, dropOldPictures, openCameraAlarms, patrol } from './alarms'
import { clouds, cloudsTables } from './clouds'
import { fillDemoCameras } from './demo'
import { records, recordsTables } from './records'
import { watching } from './watching'

export const cameras: Subsystem<CamerasApi> = {
  endpoints: joined(records, watching, alarms, clouds),
  tables: { cameras: recordsTables, cameraAlarms: alarmsTables, cameraClouds: cloudsTables },
  demo: { cameras: fillDemoCameras },
  jobs: {
    cameraPatrol: outsideJob(60_000, patrol),
    cameraPictures: pruning(dropOldPictures),
  },
  waiting: [openCameraAlarms],
  attach: (app) => void app.addHook('onClose', async () => stopStreams()),
}
