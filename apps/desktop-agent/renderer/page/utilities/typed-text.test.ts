import { describe, expect, test } from 'vitest';
import { sortTypedText } from './typed-text.ts';

const sorted = (text: string) => sortTypedText(text, { isAddressBox: true });

describe('an address is one whatever stands around it', () => {
  test.each([
    ['"http://nas.lan/photos"', 'http://nas.lan/photos'],
    ['“10.0.0.5:3000/photos”,', 'http://10.0.0.5:3000/photos'],
    ['„/home/me/My taxes.pdf“', 'file:///home/me/My%20taxes.pdf'],
    ['«http://nas/photos»', 'http://nas/photos'],
    ['{http://nas/photos}', 'http://nas/photos'],
    ['(https://example.com/Bread_(food))', 'https://example.com/Bread_(food)'],
    ['http://nas/photos"', 'http://nas/photos'],
    ['"me:secret@nas.lan"', 'http://nas.lan'],
    ['"me:sec ret@10.0.0.5:8080/a"', 'http://10.0.0.5:8080/a'],
    ['**http://nas/photos**', 'http://nas/photos'],
    ['[Photos](http://nas/photos)', 'http://nas/photos'],
    ['Link: http://nas/photos?a=b', 'http://nas/photos?a=b'],
    ['- http://nas/photos', 'http://nas/photos'],
    ['1. example.com', 'https://example.com'],
    ['http:// nas.lan/photos', 'http://nas.lan/photos'],
    ['http：//nas.lan/photos', 'http://nas.lan/photos'],
    ['http://nas .lan/photos', 'http://nas.lan/photos'],
    ['ttp://nas.lan/photos', 'http://nas.lan/photos'],
    ['://example.com/a', 'https://example.com/a'],
    ['192.168.1.5 :8080', 'http://192.168.1.5:8080'],
    ['192.168.1.5,', 'http://192.168.1.5'],
    ['http://nas/a http://nas/b', 'http://nas/a'],
    ['papers/taxes.pdf', 'http://papers/taxes.pdf'],
    ['my_app.corp:8080/jobs', 'https://my_app.corp:8080/jobs'],
    ['build-01.dc2/jobs?id=1', 'https://build-01.dc2/jobs?id=1'],
    ['app.web3:9000', 'https://app.web3:9000'],
    ['my_app.corp/My jobs', 'https://my_app.corp/My%20jobs'],
  ])('%j opens %j', (text, url) => expect(sorted(text)).toMatchObject({ kind: 'page', url }));
});

test.each([
  '"C:\\Users\\me\\taxes.docx"',
  "'/home/me/taxes.txt'",
  '/taxes.txt',
  '\\\\nas',
  '"\\\\nas\\papers\\taxes.xlsx"',
  'nas:/srv/papers',
  'me@nas.lan:/srv/papers',
  'git@nas.lan:me/notes.git',
  'Users\\me\\taxes.docx',
  'papers/taxes 2026.pdf',
  'mailto:me@nas.lan?subject=taxes',
  'tel:110',
  'data:text/html,taxes',
  'jdbc:mysql://10.0.0.5:3306/taxes of ann',
  'jdbc:oracle:thin:@db.corp:1521:taxes',
  'a:b:c://nas/taxes',
  'smb:\\\\nas\\papers\\My taxes',
  '[fe80::1%25eth0]:3000/taxes',
  'http://[fe80::1%eth0]/taxes',
])('%j is neither opened nor searched for', (text) => expect(sorted(text).kind).toBe('private'));

test.each([
  '"two words"',
  '"example.com"',
  '"node.js" or "vue.js"',
  'node.js',
  'index.html',
  'React/Vue.js',
  'numpy.float64',
  'gpt-3.5-turbo/gpt-4',
  'v1.2/v1.3',
  'app.js:1234',
  'ImportError: numpy.core',
  'bash: /usr/bin/foo: No such file or directory',
  'error:404',
  '127.5',
  '256.1.1.1',
  'AC\\DC',
  '- milk',
  'define:word',
  'todo:write to ann@example.com',
  'how to edit /etc/fstab',
  '12:30 lunch with ann@example.com',
])('%j is searched for', (text) => expect(sorted(text).kind).toBe('words'));

test('elsewhere the words beside an address say what to do with it', () => {
  for (const text of ['summarize: https://example.com/a', 'https://example.com/a in short'])
    expect(sortTypedText(text).kind).toBe('words');
});

test('a long text that was pasted takes no time to speak of', () => {
  const start = process.threadCpuUsage();
  for (const part of ['a ', 'a/', 'a\\', 'a.b ', ' ', '"', 'a:b ']) sorted(part.repeat(10_000));
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(2000);
});
