/** Hands over to the application page, which takes this page's place in the history. */
document.getElementById('tip')!.textContent = '正在启动…'
setTimeout(() => location.replace(`local.html${location.search}`), 60)
