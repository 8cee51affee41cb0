/**
 * Records too large for the device's key-value storage, such as files and messages, each under a key. Some web views
 * have no such storage, or none in private windows: reading then fails, and writing answers false.
 */

export interface IndexedStore<Row> {
  get(key: string): Promise<Row | undefined>
  /** Every record under its key, in the order of the keys. */
  all(): Promise<Map<string, Row>>
  /** Stores all of them or none; many at once take hardly longer than one. False: there was no room. */
  put(...rows: [key: string, row: Row][]): Promise<boolean>
  remove(...keys: string[]): Promise<boolean>
}

export function indexedStore<Row>(database: string, name: string): IndexedStore<Row> {
  let opening: Promise<IDBDatabase> | undefined

  /** Opens at the first use, and again where the browser has closed it meanwhile. */
  function open() {
    const forget = () => (opening = undefined)
    return (opening ??= new Promise<IDBDatabase>((done, failed) => {
      const request = indexedDB.open(database, 1)
      request.addEventListener('upgradeneeded', () => request.result.createObjectStore(name))
      request.addEventListener('error', () => failed(request.error))
      request.addEventListener('success', () => {
        const opened = request.result
        opened.addEventListener('close', forget)
        opened.addEventListener('versionchange', () => (opened.close(), forget()))
        done(opened)
      })
    }).catch((error) => (forget(), Promise.reject(error))))
  }

  /** Answers once the changes stand. */
  async function work<Result>(mode: IDBTransactionMode, act: (store: IDBObjectStore) => () => Result) {
    const transaction = (await open()).transaction(name, mode)
    return new Promise<Result>((done, failed) => {
      transaction.addEventListener('abort', () => failed(transaction.error))
      try {
        const result = act(transaction.objectStore(name))
        transaction.addEventListener('complete', () => done(result()))
      } catch (error) {
        // A record that can't be stored takes those before it along.
        transaction.abort()
        failed(error)
      }
    })
  }

  const change = (act: (store: IDBObjectStore) => void) =>
    work('readwrite', (store) => {
      act(store)
      // A page that is going away no longer hears that it could end the transaction.
      store.transaction.commit()
      return () => true
    }).catch(() => false)

  return {
    get: (key) =>
      work('readonly', (store) => {
        const row: IDBRequest<Row | undefined> = store.get(key)
        return () => row.result
      }),
    all: () =>
      work('readonly', (store) => {
        const [keys, rows] = [store.getAllKeys() as IDBRequest<string[]>, store.getAll() as IDBRequest<Row[]>]
        return () => new Map(keys.result.map((key, at) => [key, rows.result[at]!]))
      }),
    put: (...rows) => change((store) => rows.forEach(([key, row]) => store.put(row, key))),
    remove: (...keys) => change((store) => keys.forEach((key) => store.delete(key))),
  }
}
