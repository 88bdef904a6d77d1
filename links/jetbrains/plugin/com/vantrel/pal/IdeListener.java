package com.vantrel.pal;

import com.intellij.ide.AppLifecycleListener;
import java.util.List;

public final class IdeListener implements AppLifecycleListener {
  @Override
  public void appFrameCreated(List<String> arguments) {
    Pal.hears(pal -> {});
  }

  @Override
  public void appWillBeClosed(boolean isRestart) {
    Pal.hears(Pal::close);
  }
}
