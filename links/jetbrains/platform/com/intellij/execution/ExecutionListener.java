package com.intellij.execution;

import com.intellij.execution.process.ProcessHandler;
import com.intellij.execution.runners.ExecutionEnvironment;

public interface ExecutionListener {
  default void processStarted(String executor, ExecutionEnvironment environment, ProcessHandler process) {}

  default void processTerminated(
      String executor, ExecutionEnvironment environment, ProcessHandler process, int exitCode) {}
}
