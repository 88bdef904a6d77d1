import '../kit/house.css';
import './rest.css';
import { createRoot } from 'react-dom/client';
import { RestScreenApp } from './RestScreenApp.tsx';
import { readRestScreenQuery } from './restScreenQuery.ts';

const view = readRestScreenQuery(location.search, Date.now());
document.documentElement.lang = view.language === 'en' ? 'en' : 'zh-CN';

createRoot(document.getElementById('root')!, {
  // This page covers the whole screen: after an error it closes, since its exit button may be gone.
  onUncaughtError(error) {
    console.error('[renderer] 界面异常：', error);
    void window.restScreen.exit();
  },
}).render(<RestScreenApp {...view} />);
