// The reader listens for the page's messages as soon as it is loaded.
import 'pdfjs-dist/legacy/build/pdf.worker.mjs'
