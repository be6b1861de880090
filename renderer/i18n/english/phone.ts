/** Pairing a phone, and the page that it shows. */
export const PHONE_ENGLISH: Readonly<Record<string, string>> = {
  连接手机: 'Connect a phone',
  手机连接方式: 'Where the phone is',
  同一网络: 'Same network',
  其他网络: 'Another network',
  配对二维码: 'Pairing code',
  '用手机的相机扫描，然后在浏览器中打开。': 'Scan it with the phone’s camera and open it in the browser.',
  '这台电脑没有连接到网络。连接后，二维码会出现在这里。':
    'This computer is in no network. Once it is, the code appears here.',
  复制链接: 'Copy link',
  '选择皎月连的安装目录，手机就能从其他网络连接。':
    'Choose the folder of Natpierce, and a phone can connect from another network.',
  '正在启动皎月连…': 'Starting Natpierce…',
  皎月连: 'Natpierce',
  内网穿透: 'Own tunnel',
  皎月连安装目录: 'Folder of Natpierce',
  自己的穿透地址: 'Address of your own tunnel',
  '已有其他穿透服务时填写，例如 https://phone.example.com':
    'If you already have one, for example https://phone.example.com',
  更换配对码: 'Renew the code',
  更换: 'Renew',
  '已配对的手机都会断开，需要重新扫描二维码。':
    'All paired phones are disconnected and have to scan the new code.',
  '已连接 {count} 台手机': 'Phones connected: {count}',
  '等待手机连接…': 'Waiting for a phone…',
  手机连接已关闭: 'Closed for phones',
  重新开启: 'Open again',
};
