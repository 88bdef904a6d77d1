package com.intellij.ide;

import java.util.List;

public interface AppLifecycleListener {
  default void appFrameCreated(List<String> arguments) {}

  default void appWillBeClosed(boolean isRestart) {}
}
