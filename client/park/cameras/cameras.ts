/** 视频监控: the live grid, the camera records and the alarms. */
import './cameras.css'
import { keyed } from 'lit-html/directives/keyed.js'
import type { Camera, CameraAlarm } from '../../../api/park/cameras'
import { BRANDS } from '../../../api/park/cameras/catalogue'
import { html, adding, button, ways, empty, note, toast } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { ask } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { kpi, kpis, tag, row, rows } from '../../kit/records'
import { pictureUrl } from '../../kit/links'
import { previewImg } from '../../kit/pictures'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, leaving, screenNow, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { openBigView } from './big-view'
import { editCamera } from './camera-form'
import { openClouds } from './clouds'
import { refreshStills } from './stills'

/**
 * Draws the camera screen with its counts and three tabs, and keeps the live tiles supplied with
 * stills. Each load hands its list to `watch`, which ends the former refreshing and starts a new
 * one. The outcome of a still is written back into that list, from which the online count and the
 * tiles' badges are drawn. Tiles, rows and alarms get their data from the same load, and their
 * buttons open the big view or a form, or send a request.
 */
type Tab = 'live' | 'dev' | 'alm'

/**
 * Remembered between visits, since it belongs to the module.
 */
let openTab: Tab = 'live'

export function vParkCam(tab = openTab) {
  openTab = tab
  // Taken on opening, so that `watch` can later ask whether this screen is still the one on show.
  const stillShown = screenNow()
  let stop: (() => void) | undefined
  // `stop` has no value yet, so a function is registered that reads it when the screen is left.
  leaving(() => stop?.())

  // Runs once per load. Stopping the former round first keeps two timers from fetching the same
  // tiles.
  function watch(list: Camera[]) {
    stop?.()
    // The load may finish after the screen was left. The leaving function has then already run,
    // and nothing would end a timer started now.
    if (!stillShown()) return
    // The tiles are looked up anew in each round, so on the other two tabs nothing is found and
    // nothing fetched, and the refreshing resumes with the live tab.
    stop = refreshStills(
      () => document.querySelectorAll('.cam-tile img'),
      2000,
      (image, ok) => {
        if (!ok) image.classList.add('faded')
        // A camera that was just added counts as offline until its first picture.
        const camera = list.find(({ id }) => String(id) === image.dataset.camera)
        // Most rounds change nothing: a camera already online whose still arrives returns here, so
        // the screen is drawn again only when a state flips.
        if (!camera || camera.online === ok) return
        // Changes the loaded record itself, because the count at the top and the badge on the tile
        // both read it.
        camera.online = ok
        drawAgain()
      },
    )
  }

  return service({
    head: {
      back: backTo('返回园区', 'vPark'),
      title: '📹 视频监控',
      sub: '实时画面 · 设备接入 · 智能分析 · 告警',
    },
    // Both answers are needed before anything is drawn. The number of unhandled alarms comes with
    // the camera list, not from counting the alarms.
    load: () => together(apiGet('/park/cam/list'), apiGet('/park/cam/alarms')),
    content([{ list, unhandled }, alarms]) {
      // The pictures are on the page once it is drawn.
      queueMicrotask(() => watch(list))
      return () => [
        kpis(
          kpi('设备总数', list.length, '台', '已接入'),
          kpi('在线', list.filter(({ online }) => online).length, '台', '抓图正常'),
          kpi('智能分析', list.filter(({ ai_enabled }) => ai_enabled).length, '台', '移动侦测/AI'),
          kpi('未处理告警', unhandled, '条', '需处理', unhandled ? 'wn' : ''),
        ),
        tabs<Tab>(
          [
            ['live', '实时画面'],
            ['dev', '设备管理'],
            ['alm', '告警记录'],
          ],
          openTab,
          (tab) => ((openTab = tab), redraw()),
        ),
        openTab === 'live' ? liveTab(list) : openTab === 'dev' ? deviceTab(list) : alarmTab(alarms),
      ]
    },
  })
}

const addingCamera = () => may('park.edit') && adding('＋ 添加设备', () => editCamera(undefined))

function liveTab(list: Camera[]) {
  const none = empty(
    html`<b>还没有接入摄像头</b>
      <p>支持海康 / 大华 / 宇视 / 通用 ONVIF 设备</p>`,
    may('park.edit') && button('＋ 添加第一台设备', () => editCamera(undefined), 'small main'),
    '📹',
  )
  // Keyed by the list, the grid is built from new elements after each load. Reused ones would keep
  // the `src` and the faded class that were set outside the template, and might show one camera's
  // picture under another's name.
  return [
    addingCamera(),
    list.length
      ? html`${keyed(list, html`<div class="cam-grid">${list.map(tile)}</div>`)}
        ${note('画面每 2 秒刷新一次 · 点击画面查看大图与云台')}`
      : none,
  ]
}

/**
 * The img has no address of its own; `data-camera` tells the refreshing which still to fetch and
 * which record the outcome belongs to. `!!` keeps an `ai_enabled` of 0 from being drawn as a
 * digit.
 */
function tile(camera: Camera) {
  const { id, name, brand, ip, online, ai_enabled } = camera
  return html`<button class="cam-tile" data-record=${id} @click=${() => openBigView(camera)}>
    <span class="cam-picture">
      <img data-camera=${id} alt="" />
      <i class=${online ? 'online' : ''}>${online ? '在线' : '离线'}</i>
      ${!!ai_enabled && html`<i class="ai">AI</i>`}
    </span>
    <b class="one-line">${name}</b><small class="one-line">${BRANDS[brand]} · ${ip}</small>
  </button>`
}

/**
 * Testing is open to everyone who sees the tab; adding, editing, deleting and the cloud settings
 * need 'park.edit'.
 */
function deviceTab(list: Camera[]) {
  const cameraRow = (camera: Camera) =>
    row({
      icon: '📹',
      title: camera.name,
      mark: tag(BRANDS[camera.brand]),
      text: `${camera.ip}:${camera.port} · 通道${camera.channel}${camera.location && ` · ${camera.location}`}`,
      buttons: [
        button('测试', () => testCamera(camera), 'small', '测试中…'),
        may('park.edit') && [
          button('编辑', () => editCamera(camera), 'small'),
          button('删除', () => deleteCamera(camera), 'small danger'),
        ],
      ],
    })
  return [
    addingCamera(),
    may('park.edit') && ways(button('☁ 云平台设置', () => openClouds())),
    rows(list, cameraRow, may('park.edit') ? '暂无设备，点击上方添加' : '暂无设备'),
  ]
}

function testCamera({ id }: Camera) {
  return saved(apiPost('/park/cam/test', { id }), {
    failed: '测试失败',
    next({ snapshot, rtsp, msg }) {
      // Each check that passes adds its own part. With a snapshot but no stream the toast reads
      // 抓图正常 and counts as a success; only when both fail is the text empty, and then the server's
      // message is shown as an error.
      const passed = (snapshot ? '✅ 抓图正常 ' : '') + (rtsp ? '✅ 视频流正常 ' : '')
      toast(passed || `❌ ${msg}`, passed !== '')
      return redraw()
    },
  })
}

async function deleteCamera({ id }: Camera) {
  if (await ask('确认删除该摄像头？')) await saved(apiPost('/park/cam/del', { id }), { done: '已删除' })
}

function alarmTab(alarms: CameraAlarm[]) {
  const settleAlarm = (id: number) => saved(apiPost('/park/cam/alarm/handle', { id }), { done: '已处理' })
  const thumbnail = (address: string) =>
    html`<button aria-label="查看告警画面" @click=${() => previewImg(address)}>
      <img src=${address} alt="" loading="lazy" />
    </button>`
  // Any level besides 'critical' and 'warn' gets the blue edge. Without a snapshot there is no
  // thumbnail, and a handled alarm shows a tag where the button was.
  const alarmRow = ({ id, level, snapshot, title, detail, created_at, status }: CameraAlarm) =>
    row({
      key: id,
      edge: level === 'critical' ? 'red' : level === 'warn' ? 'amber' : 'blue',
      icon: snapshot && thumbnail(pictureUrl(snapshot)),
      title,
      text: [detail, created_at],
      end: status
        ? tag('已处理', 'green')
        : may('park.edit') && button('处理', () => settleAlarm(id), 'small'),
    })
  return html`<div class="cam-alarms">
    ${rows(alarms, alarmRow, empty('暂无告警记录', note('摄像头报警时会自动出现在这里')))}
  </div>`
}
