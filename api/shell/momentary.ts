/**
 * Changes that nobody means any more an hour later, or that hold a secret; each entry also stands for all that begin with
 * it. Any other change stays on the device until it is answered, and is sent again by itself.
 */
const SECRET = [
  // Passwords, codes and keys never stay on a device.
  '/account/apply',
  '/account/reset',
  '/account/save',
  '/agent/',
  '/auth/',
  '/company/invite/join',
  '/company/register',
  '/ding/config',
  '/home/config/save',
  '/invite/accept',
  '/operator/',
  '/park/access/door/save',
  '/park/access/integration/save',
  '/park/cam/',
  '/park/fire/notify/',
  '/qrlogin/',
  '/shop/platform/',
  '/sms/send',
  // Nor do identity numbers.
  '/hr/emp/bulk',
  '/hr/emp/save',
  '/logi/vendor/save',
  '/me/realname',
  '/park/access/visitor/save',
]
const MOMENTARY = [
  // Where somebody is, and since when.
  '/att/field/submit',
  '/att/punch',
  '/floor/check-',
  '/patrol/task/locate',
  // A device acts now or not at all.
  '/home/ctrl',
  '/home/proto/test',
  '/home/scene/run',
  '/meet/ctrl',
  '/meet/session/door',
  '/park/access/door/open',
  '/park/access/notify/',
  '/park/fire/ctrl',
  // What is only reckoned, read or fetched for the screen.
  '/ai/',
  '/asr',
  '/cost/calc',
  '/cost/wo/calc',
  '/ctr/node/summary',
  '/ding/',
  '/fin/invoice/check',
  '/home/tuya/sync',
  '/market',
  '/mrp/calc',
  '/park/access/sync',
  '/park/access/visitor/verify',
  '/quote/calc',
  '/shop/admin/verify',
  '/shop/domain/',
  // Files: the form that they belong to sends them again.
  '/archive/avatar',
  '/backup/upload',
  '/files',
  '/me/face',
  '/meet/file/upload',
  '/shop/upload',
  // These wait on the device by themselves, or nobody waits for them.
  '/ann/catchup',
  '/approval/read/remind',
  '/audit/add',
  '/corp/',
  '/hr/emp/enrol',
  '/hr/pay/flow',
  '/notice/',
]

const isIn = (list: string[], path: string) => list.some((begin) => path.startsWith(begin))

export const isMomentary = (path: string) => isIn(SECRET, path) || isIn(MOMENTARY, path)

/** Whether it may enter what somebody has typed. */
export const entersText = (path: string) => !isIn(MOMENTARY, path)
