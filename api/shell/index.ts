/*
 * Merges several endpoint maps into one type; a route that two of them declare with different
 * types fails to compile.
 */
import type { ListsApi } from '../lists'
import type { DevicesApi } from './devices'
import type { FilesApi } from './files'
import type { IndustriesApi } from './industries'
import type { SessionApi } from './session'
import type { WaysInApi } from './ways-in'

export interface ShellApi extends DevicesApi, FilesApi, IndustriesApi, ListsApi, SessionApi, WaysInApi {}
