/** What the build was told about the platform's operator, and the version that runs. */
import { BRAND, VERSION } from '../../shell/session/user'

type Detail = 'name' | 'business' | 'place' | 'phone' | 'mail' | 'icp' | 'appFiling' | 'policeFiling'
declare const OPERATOR_INFO: Record<Detail, string>

export const OPERATOR = OPERATOR_INFO

export const copyright = () => `© ${new Date().getFullYear()} ${OPERATOR.name || BRAND}`

/** The build's label, until the about page has read the update feed. */
export const running = { version: VERSION }
