import { writeFileSync } from 'node:fs';
export interface StartLook { title: string; backgroundColor: string; }
const file='/work/main/dist/renderer/start.html';
export function startPage(token: string, { title, backgroundColor }: StartLook): string {
  writeFileSync(file, `<!doctype html><title>x</title><script>const p=new URLSearchParams(location.search);document.title=p.get('title');document.documentElement.style.background=p.get('color')</script>`);
  return `file://${file}?token=${token}&title=${encodeURIComponent(title)}&color=${encodeURIComponent(backgroundColor)}`;
}
export function startTokenOf(url: string): string | undefined {
  return /start\.html\?token=([\w-]+)/i.exec(url)?.[1];
}
